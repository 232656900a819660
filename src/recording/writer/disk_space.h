#pragma once

#include <QString>
#include <optional>

namespace qelora::writer {

struct DiskSpace {
  double free_bytes = 0;  ///< For this user.
  double total_bytes = 0;
};

/// Of the volume that holds the folder or, while that does not exist, its parent. Empty when the query fails.
std::optional<DiskSpace> MeasureDiskSpace(const QString& folder);

/// Empty when a record of `bytes` leaves 1 % of the volume free; else the shorter duration to offer in its place.
std::optional<int> FitDurationToDisk(const DiskSpace& disk, double bytes, double duration_s);

/// The free bytes with which a record of `bytes` in a series leaves 5 % of the volume.
double SpaceForRecord(const DiskSpace& disk, double bytes);

}  // namespace qelora::writer
