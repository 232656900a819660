#include "devices/devhub/card/fat_volume.h"

#include <bit>

#include "platform/bytes.h"

namespace qelora::devhub::card {
namespace {

/// FAT32's note of where to look for a free cluster.
struct InfoSector {
  static constexpr std::uint32_t kLead = 0x41615252;    // "RRaA"
  static constexpr std::uint32_t kMiddle = 0x61417272;  // "rrAa"
  static constexpr std::uint16_t kSignature = 0xAA55;

  std::uint32_t lead = kLead;
  char reserved_4[480] = {};
  std::uint32_t middle = kMiddle;
  std::uint32_t free_clusters = 0;
  std::uint32_t last_allocated = 0;
  char reserved_496[14] = {};
  std::uint16_t signature = kSignature;
};
static_assert(sizeof(InfoSector) == kSectorBytes && offsetof(InfoSector, free_clusters) == 488);

constexpr std::uint32_t kFreeEntry = 0;
/// So many of an entry's highest values end a chain.
constexpr std::uint32_t kEndMarks = 8;

/// The bits of a cluster's entry among the bytes of the table. On FAT12 they may lie in two sectors.
struct EntryBits {
  EntryBits(const FatGeometry& geometry, std::uint32_t cluster) {
    constexpr std::uint32_t kFat32Mask = 0x0FFF'FFFF;
    const int bits = static_cast<int>(geometry.type);
    const std::uint64_t first_bit = std::uint64_t{cluster} * bits;
    first_byte = std::uint64_t{geometry.fat_start} * kSectorBytes + first_bit / 8;
    bytes = (bits + 7) / 8;
    shift = first_bit % 8;
    mask = geometry.type == FatType::k32 ? kFat32Mask : (1u << bits) - 1;
  }

  std::uint32_t SectorOf(int byte) const { return (first_byte + byte) / kSectorBytes; }
  int PlaceOf(int byte) const { return (first_byte + byte) % kSectorBytes; }

  std::uint64_t first_byte;  ///< On the card.
  int bytes;
  int shift;
  std::uint32_t mask;
};

}  // namespace

void FatVolume::Mount(CardLink& link, int drive, int mount_id) {
  *this = {};
  link_ = &link;
  drive_ = drive;
  if (!link.CardOpen(drive)) throw FatResult::kNotReady;
  const std::optional<std::uint32_t> start = IsFatBootSector(Look(0)) ? 0 : FirstPartition(Look(0));
  const std::optional<FatGeometry> geometry = start ? ReadGeometry(Look(*start), *start) : std::nullopt;
  if (!geometry) throw FatResult::kNoFileSystem;
  geometry_ = *geometry;
  if (geometry_.info_sector != 0) ReadInfoSector();
  mount_id_ = mount_id;
}

void FatVolume::ReadInfoSector() {
  const auto info = std::bit_cast<InfoSector>(Look(geometry_.info_sector));
  if (info.lead != InfoSector::kLead || info.middle != InfoSector::kMiddle ||
      info.signature != InfoSector::kSignature) {
    return;
  }
  if (info.free_clusters < geometry_.cluster_end) free_clusters_ = info.free_clusters;
  last_allocated_ = info.last_allocated;
}

const Sector& FatVolume::Look(std::uint32_t sector) {
  if (window_sector_ == sector) return window_;
  WriteWindowBack();
  if (!link_->CardReadSectors(drive_, window_, sector)) throw FatResult::kDiskError;
  window_sector_ = sector;
  return window_;
}

Sector& FatVolume::Change(std::uint32_t sector) {
  Look(sector);
  window_is_dirty_ = true;
  return window_;
}

void FatVolume::WriteSectors(QByteArrayView data, std::uint32_t first_sector) {
  if (!link_->CardWriteSectors(drive_, data, first_sector)) throw FatResult::kDiskError;
}

void FatVolume::WriteWindowBack() {
  if (!window_is_dirty_) return;
  const bool is_table = *window_sector_ - geometry_.fat_start < geometry_.fat_sectors;
  for (std::uint32_t copy = 0; copy < (is_table ? geometry_.fat_count : 1); ++copy) {
    WriteSectors(platform::BytesOf(window_), *window_sector_ + copy * geometry_.fat_sectors);
  }
  window_is_dirty_ = false;
}

void FatVolume::Flush() {
  WriteWindowBack();
  if (!info_is_dirty_) return;
  WriteSectors(platform::BytesOf(InfoSector{.free_clusters = free_clusters_, .last_allocated = last_allocated_}),
               geometry_.info_sector);
  info_is_dirty_ = false;
}

std::uint32_t FatVolume::TableEntry(std::uint32_t cluster) {
  if (!geometry_.HasCluster(cluster)) throw FatResult::kBroken;
  const EntryBits entry(geometry_, cluster);
  std::uint32_t word = 0;
  for (int byte = 0; byte < entry.bytes; ++byte) {
    word |= std::uint32_t{static_cast<std::uint8_t>(Look(entry.SectorOf(byte))[entry.PlaceOf(byte)])} << 8 * byte;
  }
  return word >> entry.shift & entry.mask;
}

void FatVolume::SetTableEntry(std::uint32_t cluster, std::uint32_t value) {
  const EntryBits entry(geometry_, cluster);
  for (int byte = 0; byte < entry.bytes; ++byte) {
    const std::uint32_t own_bits = entry.mask << entry.shift >> 8 * byte;
    char& stored = Change(entry.SectorOf(byte))[entry.PlaceOf(byte)];
    stored = static_cast<char>((stored & ~own_bits) | (value << entry.shift >> 8 * byte & own_bits));
  }
}

std::uint32_t FatVolume::NextCluster(std::uint32_t cluster) {
  const std::uint32_t next = TableEntry(cluster);
  if (geometry_.HasCluster(next)) return next;
  if (next <= EntryBits(geometry_, cluster).mask - kEndMarks) throw FatResult::kBroken;
  return kNoCluster;
}

std::uint32_t FatVolume::Allocate(std::uint32_t last) {
  std::uint32_t cluster = last_allocated_;
  for (std::uint32_t tried = kFirstCluster; tried < geometry_.cluster_end; ++tried) {
    if (!geometry_.HasCluster(++cluster)) cluster = kFirstCluster;
    if (TableEntry(cluster) != kFreeEntry) continue;
    SetTableEntry(cluster, EntryBits(geometry_, cluster).mask);
    if (last != kNoCluster) SetTableEntry(last, cluster);
    last_allocated_ = cluster;
    CountFreeClusters(-1);
    return cluster;
  }
  return kNoCluster;
}

void FatVolume::FreeChain(std::uint32_t first) {
  // A chain that loops comes to a cluster that is free by then.
  for (std::uint32_t cluster = first; cluster != kNoCluster && TableEntry(cluster) != kFreeEntry;) {
    SetTableEntry(std::exchange(cluster, NextCluster(cluster)), kFreeEntry);
    CountFreeClusters(+1);
  }
  if (first != kNoCluster) last_allocated_ = first - 1;
}

void FatVolume::CountFreeClusters(int change) {
  if (free_clusters_ == kNotCounted) return;
  free_clusters_ += change;
  info_is_dirty_ = true;
}

}  // namespace qelora::devhub::card
