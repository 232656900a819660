#include "recording/sigsweep/scan.h"

#include <mntent.h>

#include <QDir>
#include <algorithm>
#include <array>

#include "formats/folder_list.h"
#include "formats/signal_header.h"
#include "recording/sigsweep/folder_content.h"

namespace qelora::sigsweep {
namespace {

using formats::WithSlash;

constexpr std::array kSystemFolders = {"/bin/", "/boot/", "/etc/", "/lib/", "/lib64/", "/opt/", "/sbin/", "/usr/"};
constexpr std::array kTemporaryMarks = {"$", "/.Trash", "/.local/share/Trash/"};

bool IsLocalDisk(const mntent& mount) {
  const QByteArrayView type(mount.mnt_type);
  const bool is_image = type == "squashfs" || type == "iso9660" || type == "udf";
  return QByteArrayView(mount.mnt_dir) == "/" || type == "zfs" ||
         (QByteArrayView(mount.mnt_fsname).startsWith("/dev/") && !is_image);
}

bool HasWantedDuration(const QString& folder, const PairNames& pair, const ScanSettings& settings) {
  if (!settings.filter_duration) return true;
  const auto header = formats::SignalHeader::Read(folder + pair.header);
  const auto coding = header ? header->Coding() : std::nullopt;
  const auto samples = coding ? formats::SampleFile::Open(folder + pair.samples, *coding) : std::nullopt;
  const double rate_hz = samples ? header->NonZero("FRQ", 0) : 0;
  if (rate_hz <= 0) return false;
  const double duration_s = static_cast<double>(samples->Count()) / rate_hz;
  return duration_s >= settings.min_duration_s && duration_s <= settings.max_duration_s;
}

/// A folder of a disk that is away stays listed: its parent is missing then, or is the empty place where the disk was.
bool IsDeleted(const QString& folder) {
  const QDir parent(QDir::cleanPath(folder + ".."));
  return !QDir(folder).exists() && parent.exists() && !parent.isEmpty();
}

formats::FolderList Merge(const QStringList& found, const QStringList& known) {
  const QSet<QString> found_set(found.begin(), found.end());
  const QSet<QString> known_set(known.begin(), known.end());
  formats::FolderList merged;
  for (const QString& folder : found) merged.push_back({folder, !known_set.contains(folder)});
  for (const QString& folder : known) {
    if (!found_set.contains(folder)) merged.push_back({folder, false});
  }
  return merged;
}

}  // namespace

ScanArea LocalDisks(const char* mount_table) {
  ScanArea area;
  FILE* const table = ::setmntent(mount_table, "re");
  if (!table) return OneFolder("/");
  mntent mount{};
  std::array<char, 16384> texts;
  while (::getmntent_r(table, &mount, texts.data(), texts.size())) {
    const QString folder = WithSlash(QFile::decodeName(mount.mnt_dir));
    area.barriers << folder;
    area.roots.removeAll(folder);  // A later mount hides an earlier one.
    if (IsLocalDisk(mount)) area.roots << folder;
  }
  ::endmntent(table);
  return area;
}

ScanArea OneFolder(const QString& folder) {
  return {{formats::RealFolder(QDir(folder).absolutePath())}, {"/dev/", "/proc/", "/run/", "/sys/"}};
}

bool PassesFilters(const QString& folder, const ScanSettings& settings) {
  const bool is_temporary = std::ranges::any_of(kTemporaryMarks, [&](auto mark) { return folder.contains(mark); });
  const bool is_system = std::ranges::any_of(kSystemFolders, [&](auto root) { return folder.startsWith(root); });
  return (!is_temporary || settings.include_temporary) && (!is_system || settings.include_system);
}

void RunScan(const ScanArea& area, const ScanSettings& settings, const FolderFound& found, std::stop_token stop) {
  QStringList pending(area.roots.rbegin(), area.roots.rend());
  while (!pending.isEmpty() && !stop.stop_requested()) {
    const QString folder = pending.takeLast();
    const FolderContent content = ReadFolder(folder, Links::kSkip);
    if (PassesFilters(folder, settings)) {
      const auto pairs = std::ranges::count_if(
          content.pairs, [&](const PairNames& pair) { return HasWantedDuration(folder, pair, settings); });
      if (pairs > 0) found(folder, static_cast<int>(pairs));
    }
    for (auto name = content.subfolders.rbegin(); name != content.subfolders.rend(); ++name) {
      const QString subfolder = folder + *name + '/';
      if (!area.barriers.contains(subfolder)) pending << subfolder;
    }
  }
}

MergeResult MergeAndSaveFolderList(const QString& list_path, const QStringList& found, QStringList& known) {
  const bool is_saved = formats::UpdateFolderList(list_path, [&](formats::FolderList& list) {
    for (const formats::ListedFolder& folder : list) known << folder.path;
    known.removeDuplicates();
    known.removeIf(IsDeleted);
    list = Merge(found, known);
  });
  return {static_cast<int>(Merge(found, known).size()), is_saved};
}

}  // namespace qelora::sigsweep
