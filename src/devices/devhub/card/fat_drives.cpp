#include "devices/devhub/card/fat_drives.h"

#include <QStringList>
#include <algorithm>

namespace qelora::devhub::card {
namespace {

int TakeDrive(QString& path) {
  if (path.size() < 2 || path[0] < '0' || path[0] > '9' || path[1] != ':') return 0;
  const int drive = path[0].digitValue();
  path.remove(0, 2);
  return drive;
}

/// At least one, which may be empty. A control character ends the path.
QStringList NamesInPath(QString path) {
  path.truncate(std::ranges::find_if(path, [](QChar letter) { return letter < ' '; }) - path.begin());
  QStringList names = path.replace('\\', '/').split('/');
  const QString last = names.takeLast();
  names.removeAll(QString());
  return names << last;
}

/// The first cluster of the directory that the names lead to.
std::uint32_t FollowPath(FatVolume& volume, const QStringList& names) {
  std::uint32_t cluster = FatVolume::kNoCluster;
  for (const QString& name : names) {
    const std::optional<EntryPlace> place = FatDirectory(volume, cluster).Find(FatName(name));
    const DirectoryEntry entry = place ? place->Read(volume) : DirectoryEntry();
    if (!(entry.attributes & DirectoryEntry::kDirectory)) throw FatResult::kNoPath;
    cluster = entry.FirstCluster(volume.geometry().type);
    if (!volume.geometry().HasCluster(cluster)) throw FatResult::kBroken;
  }
  return cluster;
}

}  // namespace

FatResult FatDrives::MountVolume(FatVolume* volume, int drive) {
  if (drive < 0 || drive >= kDrives) return FatResult::kInvalidDrive;
  for (FatVolume* each : {std::exchange(volumes_[drive], volume), volume}) {
    if (each) each->Unmount();
  }
  return FatResult::kOk;
}

FatVolume& FatDrives::MountedVolume(int drive) {
  if (drive >= kDrives) throw FatResult::kInvalidDrive;
  FatVolume* const volume = volumes_[drive];
  if (!volume) throw FatResult::kNoVolume;
  if (volume->mount_id() == 0) volume->Mount(link_, drive, ++last_mount_id_);
  return *volume;
}

FatResult FatDrives::FatCreateFile(FatFile& file, QString path) {
  file = {};
  return ResultOf([&] {
    FatVolume& volume = MountedVolume(TakeDrive(path));
    QStringList names = NamesInPath(path);
    const FatName name(names.takeLast());
    FatDirectory directory(volume, FollowPath(volume, names));
    const std::optional<EntryPlace> known = directory.Find(name);
    file = FatFile(volume, known ? *known : directory.Add(name));
  });
}

}  // namespace qelora::devhub::card
