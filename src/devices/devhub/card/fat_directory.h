#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "devices/devhub/card/fat_name.h"
#include "devices/devhub/card/fat_volume.h"

namespace qelora::devhub::card {

/// What a directory holds of a file. The layer has no clock, so every time that it writes is 0.
struct DirectoryEntry {
  static constexpr std::uint8_t kReadOnly = 0x01;
  static constexpr std::uint8_t kVolumeLabel = 0x08;
  static constexpr std::uint8_t kDirectory = 0x10;
  static constexpr std::uint8_t kArchive = 0x20;

  ShortName name = {};
  std::uint8_t attributes = 0;
  std::uint8_t case_flags = 0;
  std::uint8_t created_and_read[7] = {};
  std::uint16_t cluster_high = 0;
  std::uint8_t modified[4] = {};
  std::uint16_t cluster_low = 0;
  std::uint32_t size = 0;

  std::uint32_t FirstCluster(FatType type) const {
    return (type == FatType::k32 ? std::uint32_t{cluster_high} << 16 : 0) | cluster_low;
  }
};
static_assert(sizeof(DirectoryEntry) == 32 && offsetof(DirectoryEntry, cluster_high) == 20);

/// Where an entry lies.
struct EntryPlace {
  std::uint32_t sector = 0;
  int index = 0;

  DirectoryEntry Read(FatVolume& volume) const;
  void Write(FatVolume& volume, const DirectoryEntry& entry) const;
};

/// A directory of a mounted volume. Failures are thrown as a `FatResult`.
class FatDirectory {
 public:
  /// `FatVolume::kNoCluster` means the root.
  FatDirectory(FatVolume& volume, std::uint32_t first_cluster);

  /// By its long or its short name, whatever the case.
  std::optional<EntryPlace> Find(const FatName& name) const;
  /// Enters an empty file that it does not have yet.
  EntryPlace Add(const FatName& name);

 private:
  int EntryCount() const { return static_cast<int>(sectors_.size()) * kEntriesInSector; }
  EntryPlace PlaceOf(int entry) const { return {sectors_[entry / kEntriesInSector], entry % kEntriesInSector}; }
  void AppendCluster(std::uint32_t cluster);
  /// The first file for which `matches(long name, short name)` holds; the long one may be empty.
  std::optional<EntryPlace> FindIf(const std::function<bool(const QString&, const ShortName&)>& matches) const;
  ShortName FreeShortName(const FatName& name) const;
  /// The first of so many free entries in a row. The directory grows if it must.
  int FindRoom(int entries);
  void Grow();

  FatVolume& volume_;
  std::vector<std::uint32_t> sectors_;
  std::uint32_t last_cluster_ = FatVolume::kNoCluster;  ///< None for a root of fixed size.
};

}  // namespace qelora::devhub::card
