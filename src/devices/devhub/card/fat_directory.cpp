#include "devices/devhub/card/fat_directory.h"

#include <bit>
#include <cstring>
#include <set>

#include "platform/text.h"

namespace qelora::devhub::card {
namespace {

constexpr int kMostDirectoryEntries = 65'536;
constexpr int kMostShortNameAttempts = 99;
/// As the first byte of a name.
constexpr char kEndOfDirectory = 0;
constexpr char kDeletedEntry = '\xE5';

/// A piece of a long name. The pieces stand before the file's entry, the last one first.
struct LongEntry {
  static constexpr std::uint8_t kAttributes = 0x0F;
  static constexpr std::uint8_t kLastPiece = 0x40;
  static constexpr int kLetters = 13;

  std::uint8_t number = 0;  ///< From 1, with `kLastPiece` in the last.
  char letters_1[10] = {};
  std::uint8_t attributes = kAttributes;
  std::uint8_t reserved_12 = 0;
  std::uint8_t checksum = 0;
  char letters_2[12] = {};
  std::uint8_t reserved_26[2] = {};
  char letters_3[4] = {};

  QString Text() const {
    const QByteArray bytes =
        QByteArray(letters_1, sizeof letters_1).append(letters_2, sizeof letters_2).append(letters_3, sizeof letters_3);
    std::array<char16_t, kLetters> letters;
    std::memcpy(letters.data(), bytes.data(), sizeof letters);
    return platform::ReadField(letters);
  }

  void SetText(const QString& text) {
    const QString padded = (text + QChar::Null).leftJustified(kLetters, QChar(0xFFFF), true);
    const char* bytes = reinterpret_cast<const char*>(padded.utf16());
    for (const std::span<char> part :
         {std::span<char>(letters_1), std::span<char>(letters_2), std::span<char>(letters_3)}) {
      bytes = std::ranges::copy_n(bytes, std::ssize(part), part.begin()).in;
    }
  }
};

/// Puts a long name together while a directory is read.
class LongNameReader {
 public:
  void Add(const LongEntry& piece) {
    const int number = piece.number & ~LongEntry::kLastPiece;
    if (piece.number & LongEntry::kLastPiece) *this = LongNameReader(number, piece.checksum);
    if (number == awaited_ && piece.checksum == checksum_) {
      text_.prepend(piece.Text());
      --awaited_;
    } else {
      *this = {};
    }
  }

  /// Empty unless all pieces came, in their order, and belong to this entry.
  QString Take(const ShortName& name) {
    const LongNameReader read = std::exchange(*this, {});
    return read.awaited_ == 0 && read.checksum_ == ShortNameChecksum(name) ? read.text_ : QString();
  }

  LongNameReader() = default;

 private:
  LongNameReader(int pieces, std::uint8_t checksum) : awaited_(pieces), checksum_(checksum) {}

  QString text_;
  int awaited_ = -1;
  std::uint8_t checksum_ = 0;
};

}  // namespace

DirectoryEntry EntryPlace::Read(FatVolume& volume) const {
  return std::bit_cast<std::array<DirectoryEntry, kEntriesInSector>>(volume.Look(sector))[index];
}

void EntryPlace::Write(FatVolume& volume, const DirectoryEntry& entry) const {
  std::memcpy(&volume.Change(sector)[index * sizeof entry], &entry, sizeof entry);
}

FatDirectory::FatDirectory(FatVolume& volume, std::uint32_t first_cluster) : volume_(volume) {
  const FatGeometry& geometry = volume.geometry();
  std::uint32_t cluster = first_cluster != FatVolume::kNoCluster ? first_cluster : geometry.root_cluster;
  if (cluster == FatVolume::kNoCluster) {
    for (std::uint32_t sector = geometry.root_start; sector < geometry.data_start; ++sector) sectors_.push_back(sector);
  }
  for (std::set<std::uint32_t> seen; cluster != FatVolume::kNoCluster; cluster = volume.NextCluster(cluster)) {
    if (!seen.insert(cluster).second || EntryCount() >= kMostDirectoryEntries) throw FatResult::kBroken;
    AppendCluster(cluster);
  }
}

void FatDirectory::AppendCluster(std::uint32_t cluster) {
  const FatGeometry& geometry = volume_.geometry();
  for (std::uint32_t sector = 0; sector < geometry.cluster_sectors; ++sector) {
    sectors_.push_back(geometry.SectorOf(cluster) + sector);
  }
  last_cluster_ = cluster;
}

std::optional<EntryPlace> FatDirectory::FindIf(
    const std::function<bool(const QString&, const ShortName&)>& matches) const {
  LongNameReader long_name;
  for (int index = 0; index < EntryCount(); ++index) {
    const DirectoryEntry entry = PlaceOf(index).Read(volume_);
    if (entry.name[0] == kEndOfDirectory) break;
    if (entry.name[0] != kDeletedEntry && entry.attributes == LongEntry::kAttributes) {
      long_name.Add(std::bit_cast<LongEntry>(entry));
      continue;
    }
    const QString text = long_name.Take(entry.name);
    const bool is_file = entry.name[0] != kDeletedEntry && !(entry.attributes & DirectoryEntry::kVolumeLabel);
    if (is_file && matches(text, entry.name)) return PlaceOf(index);
  }
  return std::nullopt;
}

std::optional<EntryPlace> FatDirectory::Find(const FatName& name) const {
  return FindIf([&](const QString& long_name, const ShortName& short_name) {
    return long_name.compare(name.long_name, Qt::CaseInsensitive) == 0 ||
           (!name.is_lossy && short_name == name.short_name);
  });
}

EntryPlace FatDirectory::Add(const FatName& name) {
  const ShortName short_name = name.is_lossy ? FreeShortName(name) : name.short_name;
  const int pieces =
      name.needs_long_entries ? (name.long_name.size() + LongEntry::kLetters - 1) / LongEntry::kLetters : 0;
  int index = FindRoom(pieces + 1);
  for (int number = pieces; number > 0; --number) {
    LongEntry piece{.number = static_cast<std::uint8_t>(number | (number == pieces ? LongEntry::kLastPiece : 0)),
                    .checksum = ShortNameChecksum(short_name)};
    piece.SetText(name.long_name.mid((number - 1) * LongEntry::kLetters));
    PlaceOf(index++).Write(volume_, std::bit_cast<DirectoryEntry>(piece));
  }
  PlaceOf(index).Write(volume_, {.name = short_name, .case_flags = name.case_flags});
  return PlaceOf(index);
}

ShortName FatDirectory::FreeShortName(const FatName& name) const {
  for (int attempt = 1; attempt <= kMostShortNameAttempts; ++attempt) {
    const ShortName numbered = name.Numbered(attempt);
    if (!FindIf([&](const QString&, const ShortName& taken) { return taken == numbered; })) return numbered;
  }
  throw FatResult::kDenied;
}

int FatDirectory::FindRoom(int entries) {
  for (int index = 0, run = 0;; ++index) {
    if (index == EntryCount()) Grow();
    const char first = PlaceOf(index).Read(volume_).name[0];
    run = first == kEndOfDirectory || first == kDeletedEntry ? run + 1 : 0;
    if (run == entries) return index + 1 - entries;
  }
}

void FatDirectory::Grow() {
  if (last_cluster_ == FatVolume::kNoCluster) throw FatResult::kNoFile;
  const std::uint32_t cluster =
      EntryCount() < kMostDirectoryEntries ? volume_.Allocate(last_cluster_) : FatVolume::kNoCluster;
  if (cluster == FatVolume::kNoCluster) throw FatResult::kDenied;
  const FatGeometry& geometry = volume_.geometry();
  volume_.WriteSectors(QByteArray(geometry.cluster_sectors * kSectorBytes, 0), geometry.SectorOf(cluster));
  AppendCluster(cluster);
}

}  // namespace qelora::devhub::card
