#include "recording/writer/disk_space.h"

#include <QDir>
#include <QFile>
#include <filesystem>

#include "platform/saturated.h"

namespace qelora::writer {

std::optional<DiskSpace> MeasureDiskSpace(const QString& folder) {
  for (const QString& path : {folder, QDir::cleanPath(folder + "/..")}) {
    std::error_code error;
    const std::filesystem::space_info space = std::filesystem::space(QFile::encodeName(path).toStdString(), error);
    // Some network volumes answer with zeros.
    if (!error && space.capacity > 0) {
      return DiskSpace{static_cast<double>(space.available), static_cast<double>(space.capacity)};
    }
  }
  return std::nullopt;
}

std::optional<int> FitDurationToDisk(const DiskSpace& disk, double bytes, double duration_s) {
  constexpr double kSpareShare = 0.01;
  constexpr double kSpareSeconds = 3;
  constexpr int kFallbackSeconds = 10;
  const double room = disk.free_bytes - kSpareShare * disk.total_bytes;
  if (bytes <= room) return std::nullopt;
  const double fitting_s = room * duration_s / bytes - kSpareSeconds;
  if (!(fitting_s >= 0)) return kFallbackSeconds;
  return platform::Saturated<int>(fitting_s);
}

double SpaceForRecord(const DiskSpace& disk, double bytes) {
  constexpr double kSpareShare = 0.05;
  return bytes + kSpareShare * disk.total_bytes;
}

}  // namespace qelora::writer
