#include "measurements/straingauge/calibration.h"

#include <algorithm>
#include <cmath>

#include "platform/files.h"
#include "platform/numbers.h"
#include "server/pathctl/suite_files.h"

namespace qelora::straingauge {

CalibrationTable::CalibrationTable(std::span<const CalibrationPoint> points) {
  if (points.size() < 2) return;
  for (const auto& [reading, value] : points) values_[reading] = value;
}

double CalibrationTable::ValueAt(double reading) const {
  if (values_.empty()) return reading;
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
  constexpr std::size_t kMostPoints = 16;
  const auto is_usable = [](double number) { return std::isfinite(static_cast<float>(number)); };
  std::vector<CalibrationPoint> points;
  for (const QString& line : platform::ReadTextLines(path).value_or(QStringList())) {
    if (line.trimmed().isEmpty()) continue;
    const std::vector<double> numbers = platform::LeadingNumbers(line);
    if (points.size() == kMostPoints || numbers.size() < 2 || !std::ranges::all_of(numbers, is_usable)) break;
    points.push_back({numbers[0], numbers[1]});
  }
  return points;
}

bool WriteCalibrationFile(const QString& path, std::span<const CalibrationPoint> points) {
  QString text;
  for (const auto& [reading, value] : points) text += platform::FormatNumbers(u"%f\t%f\n", {reading, value});
  return platform::WriteTextFile(path, text, platform::TextEncoding::kAnsi);
}

}  // namespace qelora::straingauge
