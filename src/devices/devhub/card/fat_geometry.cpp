#include "devices/devhub/card/fat_geometry.h"

#include <bit>
#include <cstddef>

#include "platform/bytes.h"

namespace qelora::devhub::card {
namespace {

constexpr std::uint16_t kBootSignature = 0xAA55;
/// As the recorder counts them: each is one more than the FAT standard says.
constexpr std::uint32_t kMostFat12Clusters = 4085;
constexpr std::uint32_t kMostFat16Clusters = 65'525;
constexpr std::uint32_t kMostFat32Clusters = 0x0FFF'FFF5;

#pragma pack(push, 1)
struct BootSector {
  char jump_and_maker[11];
  std::uint16_t sector_bytes;
  std::uint8_t cluster_sectors;
  std::uint16_t reserved_sectors;
  std::uint8_t fat_count;
  std::uint16_t root_entries;
  std::uint16_t total_sectors_16;
  std::uint8_t media;
  std::uint16_t fat_sectors_16;
  char disk_shape[8];
  std::uint32_t total_sectors_32;
  std::uint32_t fat_sectors_32;
  char flags_and_version[4];
  std::uint32_t root_cluster;
  std::uint16_t info_sector;
  char reserved_50[4];
  char system_16[28];  ///< Begins with "FAT" on FAT12 and FAT16.
  char system_32[368];
  std::uint8_t partition_type;  ///< This and the start are those of a partition table's first entry.
  char partition_end[3];
  std::uint32_t partition_start;
  char reserved_458[52];
  std::uint16_t signature;
};
#pragma pack(pop)
static_assert(sizeof(BootSector) == kSectorBytes && offsetof(BootSector, root_cluster) == 44);
static_assert(offsetof(BootSector, system_16) == 54 && offsetof(BootSector, system_32) == 82);
static_assert(offsetof(BootSector, partition_type) == 450 && offsetof(BootSector, partition_start) == 454);

}  // namespace

bool IsFatBootSector(const Sector& sector) {
  const auto boot = std::bit_cast<BootSector>(sector);
  return boot.signature == kBootSignature &&
         (platform::BytesOf(boot.system_16).startsWith("FAT") || platform::BytesOf(boot.system_32).startsWith("FAT"));
}

std::optional<std::uint32_t> FirstPartition(const Sector& sector) {
  const auto table = std::bit_cast<BootSector>(sector);
  if (table.signature != kBootSignature || table.partition_type == 0) return std::nullopt;
  return +table.partition_start;
}

std::optional<FatGeometry> ReadGeometry(const Sector& sector, std::uint32_t start) {
  const auto boot = std::bit_cast<BootSector>(sector);
  if (!IsFatBootSector(sector) || boot.sector_bytes != kSectorBytes || boot.fat_count < 1 || boot.fat_count > 2 ||
      !std::has_single_bit(boot.cluster_sectors) || boot.root_entries % kEntriesInSector != 0 ||
      boot.reserved_sectors == 0) {
    return std::nullopt;
  }
  const std::uint64_t fat_sectors = boot.fat_sectors_16 != 0 ? boot.fat_sectors_16 : boot.fat_sectors_32;
  const std::uint64_t total = boot.total_sectors_16 != 0 ? boot.total_sectors_16 : boot.total_sectors_32;
  const std::uint64_t root_offset = boot.reserved_sectors + boot.fat_count * fat_sectors;
  const std::uint64_t data_offset = root_offset + boot.root_entries / kEntriesInSector;
  if (data_offset > total || start + total > UINT32_MAX) return std::nullopt;

  const std::uint64_t clusters = (total - data_offset) / boot.cluster_sectors;
  const FatType type = clusters <= kMostFat12Clusters   ? FatType::k12
                       : clusters <= kMostFat16Clusters ? FatType::k16
                                                        : FatType::k32;
  const bool is_32 = type == FatType::k32;
  const std::uint64_t table_bits = (clusters + kFirstCluster) * static_cast<int>(type);
  if (clusters == 0 || clusters > kMostFat32Clusters || is_32 != (boot.root_entries == 0) ||
      table_bits > fat_sectors * kSectorBytes * 8) {
    return std::nullopt;
  }
  const bool has_info = is_32 && boot.info_sector != 0 && boot.info_sector < boot.reserved_sectors;
  const FatGeometry geometry{.type = type,
                             .cluster_sectors = boot.cluster_sectors,
                             .cluster_end = static_cast<std::uint32_t>(clusters + kFirstCluster),
                             .fat_start = start + boot.reserved_sectors,
                             .fat_sectors = static_cast<std::uint32_t>(fat_sectors),
                             .fat_count = boot.fat_count,
                             .root_start = static_cast<std::uint32_t>(start + root_offset),
                             .root_cluster = is_32 ? boot.root_cluster : 0,
                             .data_start = static_cast<std::uint32_t>(start + data_offset),
                             .info_sector = has_info ? start + boot.info_sector : 0};
  return !is_32 || geometry.HasCluster(geometry.root_cluster) ? std::optional(geometry) : std::nullopt;
}

}  // namespace qelora::devhub::card
