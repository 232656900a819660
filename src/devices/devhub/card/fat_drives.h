#pragma once

#include <QString>
#include <array>

#include "devices/devhub/card/fat_file.h"

namespace qelora::devhub::card {

/// Writes files onto the FAT volumes of memory cards. One thread at a time may use it.
class FatDrives {
 public:
  explicit FatDrives(CardLink::BusOpener open_bus) : link_(std::move(open_bus)) {}

  /// Gives the drive a volume, or none; the files of its former one become stale. The card is not touched until a file
  /// is made on it.
  FatResult MountVolume(FatVolume* volume, int drive);

  /// Makes a file or empties it. The path may begin with a drive such as "1:", and leads from the root through
  /// directories that exist, with "/" or "\" between the names.
  [[nodiscard]] FatResult FatCreateFile(FatFile& file, QString path);

 private:
  FatVolume& MountedVolume(int drive);

  CardLink link_;
  std::array<FatVolume*, kDrives> volumes_ = {};
  int last_mount_id_ = 0;
};

}  // namespace qelora::devhub::card
