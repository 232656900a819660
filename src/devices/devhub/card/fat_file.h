#pragma once

#include <QByteArrayView>
#include <cstdint>

#include "devices/devhub/card/fat_directory.h"

namespace qelora::devhub::card {

/// A file that is written from its start on. It needs no closing but `FatSync`.
class FatFile {
 public:
  /// One that `FatDrives::FatCreateFile` has yet to open.
  FatFile() = default;
  /// Empties the file of this entry. Failures are thrown as a `FatResult`.
  FatFile(FatVolume& volume, EntryPlace entry);

  /// On a full card it succeeds with fewer bytes `written`.
  [[nodiscard]] FatResult FatWrite(QByteArrayView data, qsizetype& written);
  /// Brings all that was written, and the file's entry, to the card.
  [[nodiscard]] FatResult FatSync();

 private:
  FatResult Check() const;
  /// Takes bytes up to the end of the sector, or whole sectors up to the end of the cluster; none when the card is
  /// full.
  qsizetype WriteSome(QByteArrayView data);
  void WriteEntry(std::uint8_t attributes);

  FatVolume* volume_ = nullptr;
  int mount_id_ = 0;
  EntryPlace entry_;
  bool has_failed_ = false;
  std::uint32_t size_ = 0;
  std::uint32_t first_cluster_ = FatVolume::kNoCluster;
  std::uint32_t cluster_ = FatVolume::kNoCluster;
  /// The last sector while it is not full.
  Sector tail_{};
  std::uint32_t tail_sector_ = 0;
};

}  // namespace qelora::devhub::card
