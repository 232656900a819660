#pragma once

#include <cstdint>
#include <optional>

#include "devices/devhub/card/fat_geometry.h"
#include "devices/devhub/card/fat_result.h"

namespace qelora::devhub::card {

/// A card's FAT12, FAT16 or FAT32 volume: its cluster chains, and one sector in memory, the window, through which
/// tables and directories are read and changed. Failures are thrown as a `FatResult`.
class FatVolume {
 public:
  /// What stands for a cluster where there is none.
  static constexpr std::uint32_t kNoCluster = 0;

  /// Finds the volume on the whole card or in its first partition.
  void Mount(CardLink& link, int drive, int mount_id);
  void Unmount() { mount_id_ = 0; }
  /// 0 while it is not mounted.
  int mount_id() const { return mount_id_; }
  const FatGeometry& geometry() const { return geometry_; }

  /// These move the window, so what they return holds only until the volume is used again.
  const Sector& Look(std::uint32_t sector);
  Sector& Change(std::uint32_t sector);
  /// Past the window.
  void WriteSectors(QByteArrayView data, std::uint32_t first_sector);
  /// Brings the window and the count of free clusters to the card.
  void Flush();

  /// `kNoCluster` at the chain's end.
  std::uint32_t NextCluster(std::uint32_t cluster);
  /// Adds a cluster to the chain that ends in `last`, or begins one. `kNoCluster` when the card is full.
  std::uint32_t Allocate(std::uint32_t last);
  void FreeChain(std::uint32_t first);

 private:
  static constexpr std::uint32_t kNotCounted = 0xFFFFFFFF;

  void WriteWindowBack();
  void ReadInfoSector();
  std::uint32_t TableEntry(std::uint32_t cluster);
  void SetTableEntry(std::uint32_t cluster, std::uint32_t value);
  void CountFreeClusters(int change);

  CardLink* link_ = nullptr;
  int drive_ = 0;
  int mount_id_ = 0;
  FatGeometry geometry_;
  std::uint32_t last_allocated_ = 0;
  std::uint32_t free_clusters_ = kNotCounted;
  bool info_is_dirty_ = false;
  Sector window_{};
  std::optional<std::uint32_t> window_sector_;
  bool window_is_dirty_ = false;
};

}  // namespace qelora::devhub::card
