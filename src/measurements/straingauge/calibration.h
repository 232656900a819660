#pragma once

#include <QString>
#include <map>
#include <span>
#include <vector>

namespace qelora::straingauge {

struct CalibrationPoint {
  double reading = 0;  ///< what the meter shows uncalibrated
  double value = 0;    ///< what that means, in the user's unit

  bool operator==(const CalibrationPoint&) const = default;
};

/// Turns readings into values along straight lines between its points.
class CalibrationTable {
 public:
  CalibrationTable() = default;
  /// In any order. Of points with one reading the last counts. Fewer than two make no table.
  explicit CalibrationTable(std::span<const CalibrationPoint> points);

  /// Beyond the ends the value stays that of the end. Without a table it is the reading itself.
  double ValueAt(double reading) const;
  /// The largest magnitude of a value; 0 without a table.
  double LargestValue() const;

 private:
  std::map<double, double> values_;
};

/// Where the calibration file of this bare name lies: always in the configuration folder.
QString CalibrationPath(const QString& name);

/// At most 16 points, in the file's order, up to the first line that holds something else. None without a file.
std::vector<CalibrationPoint> ReadCalibrationFile(const QString& path);
[[nodiscard]] bool WriteCalibrationFile(const QString& path, std::span<const CalibrationPoint> points);

}  // namespace qelora::straingauge
