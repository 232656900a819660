#include "analysis/eventtrigger/event_analysis.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"
#include "dsp/wavelet/packets.h"

namespace qelora::eventtrigger {
namespace {

constexpr int kWaveletDb4 = 4;
constexpr int kWaveletLevels = 7;

Finding FindingAt(const EventRecord& record, std::size_t index, float value) {
  std::vector<float> values;
  for (const std::vector<float>& component : record.components) values.push_back(component[index]);
  return {index, value, MomentOf(record.first_time_s + index / record.rate_hz, values)};
}

/// The largest of the samples from `begin` to before `end`.
Finding AmplitudeMaximum(const EventRecord& record, std::size_t begin, std::size_t end) {
  std::vector<double> squares(end - begin);
  for (const std::vector<float>& component : record.components) {
    for (std::size_t i = 0; i < squares.size(); ++i) squares[i] += double{component[begin + i]} * component[begin + i];
  }
  const auto largest = std::ranges::max_element(squares);
  return FindingAt(record, begin + (largest - squares.begin()), static_cast<float>(std::sqrt(*largest)));
}

Finding DetectorMaximum(const EventRecord& record) {
  const dsp::Extremum largest = dsp::Maximum(record.detection);
  const std::size_t end = std::min(largest.index + record.short_window, record.detection.size());
  Finding finding = AmplitudeMaximum(record, largest.index, end);
  finding.value = largest.value;
  return finding;
}

std::optional<Finding> DominantPeriod(const EventRecord& record) {
  const std::size_t count = record.detection.size();
  dsp::COncePacketWaveletview packets;
  packets.SetParams(kWaveletDb4, kWaveletLevels, false, static_cast<int>(count));
  const double band_hz = record.rate_hz / 2 / packets.leaf_count();

  float largest = 0;
  double period_s = -1;
  std::size_t index = 0;
  for (const std::vector<float>& component : record.components) {
    if (!packets.Transform(component)) return std::nullopt;
    for (int leaf = 0; leaf < packets.leaf_count(); ++leaf) {
      for (std::size_t position = 0; const float coefficient : packets.Leaf(leaf)) {
        if (std::abs(coefficient) > largest) {
          largest = std::abs(coefficient);
          period_s = 1 / ((leaf + 0.5) * band_hz);
          index = position * packets.leaf_count();
        }
        ++position;
      }
    }
  }
  return FindingAt(record, std::min(index, count - 1), static_cast<float>(period_s));
}

}  // namespace

Moment MomentOf(double time_s, const std::vector<float>& values) {
  if (values.size() == 1) return {time_s, std::abs(values[0])};
  constexpr double kDegrees = 180 / std::numbers::pi;
  const double x = values[0], y = values[1], z = values[2];
  const double azimuth = 90 - std::atan2(y, x) * kDegrees;
  return {time_s, static_cast<float>(std::hypot(x, y, z)),
          Direction{static_cast<float>(azimuth < 0 ? azimuth + 360 : azimuth),
                    static_cast<float>(std::atan2(z, std::hypot(x, y)) * kDegrees)}};
}

EventAnalysis AnalyseEvent(const EventRecord& record) {
  return {record.number, DetectorMaximum(record), AmplitudeMaximum(record, 0, record.detection.size()),
          DominantPeriod(record)};
}

}  // namespace qelora::eventtrigger
