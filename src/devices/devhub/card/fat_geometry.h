#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "devices/devhub/card/card_link.h"

namespace qelora::devhub::card {

using Sector = std::array<char, kSectorBytes>;

inline constexpr std::uint32_t kFirstCluster = 2;
inline constexpr int kEntriesInSector = 16;

/// The bits of an entry in the table.
enum class FatType { k12 = 12, k16 = 16, k32 = 32 };

/// Where the parts of a volume lie, in sectors from the start of the card.
struct FatGeometry {
  FatType type = FatType::k12;
  std::uint32_t cluster_sectors = 0;
  std::uint32_t cluster_end = 0;  ///< One more than the last cluster's number.
  std::uint32_t fat_start = 0;
  std::uint32_t fat_sectors = 0;
  std::uint32_t fat_count = 0;
  std::uint32_t root_start = 0;    ///< Of FAT12 and FAT16; the root ends where the data start.
  std::uint32_t root_cluster = 0;  ///< Of FAT32; else 0.
  std::uint32_t data_start = 0;
  std::uint32_t info_sector = 0;  ///< Of FAT32; else 0.

  bool HasCluster(std::uint32_t cluster) const { return cluster >= kFirstCluster && cluster < cluster_end; }
  std::uint32_t SectorOf(std::uint32_t cluster) const {
    return data_start + (cluster - kFirstCluster) * cluster_sectors;
  }
};

bool IsFatBootSector(const Sector& sector);
/// Where the first partition starts; empty when the sector is no partition table, or its first entry is not in use.
std::optional<std::uint32_t> FirstPartition(const Sector& sector);
/// Empty unless the boot sector, found at `start`, describes a volume that can be used.
std::optional<FatGeometry> ReadGeometry(const Sector& boot, std::uint32_t start);

}  // namespace qelora::devhub::card
