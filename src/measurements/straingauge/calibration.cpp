#include "measurements/straingauge/calibration.h"

#include <algorithm>
#include <cmath>

#include "formats/number_pairs.h"
#include "server/pathctl/suite_files.h"

namespace qelora::straingauge {

CalibrationTable::CalibrationTable(std::span<const CalibrationPoint> points) {
  if (points.size() < 2) return;
  for (const auto& [reading, value] : points) values_[reading] = value;
}

double CalibrationTable::ValueAt(double reading) const {
  if (values_.empty() || std::isnan(reading)) return reading;
  const auto above = values_.upper_bound(reading);
  if (above == values_.begin()) return above->second;
  const auto below = std::prev(above);
  if (above == values_.end()) return below->second;
  return std::lerp(below->second, above->second, (reading - below->first) / (above->first - below->first));
}

double CalibrationTable::LargestValue() const {
  double largest = 0;
  for (const auto& [reading, value] : values_) largest = std::max(largest, std::abs(value));
  return largest;
}

QString CalibrationPath(const QString& name) {
  return pathctl::ConfigPath(name);
}

std::vector<CalibrationPoint> ReadCalibrationFile(const QString& path) {
  std::vector<CalibrationPoint> points;
  for (const auto& [reading, value] : formats::ReadNumberPairs(path)) points.push_back({reading, value});
  return points;
}

bool WriteCalibrationFile(const QString& path, std::span<const CalibrationPoint> points) {
  std::vector<formats::NumberPair> pairs;
  for (const auto& [reading, value] : points) pairs.emplace_back(reading, value);
  return formats::WriteNumberPairs(path, pairs);
}

}  // namespace qelora::straingauge
