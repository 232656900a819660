#include "generators/common/control/overload.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "dsp/statistics.h"

namespace qelora::shaker {
namespace {

/// A correction of the converter's zero or gain may move its last step.
constexpr double kEdgeShare = 0.99;

}  // namespace

bool IsOverloaded(Port& port, ChannelId sensor, std::span<const float> samples, double tolerated_share) {
  const MeasuringRange range = port.Range(sensor);
  const double middle = std::midpoint(range.low, range.high);
  const double reach = kEdgeShare * (range.high - middle);
  const auto is_clipped = [&](float sample) { return std::abs(sample - middle) >= reach; };
  const dsp::Extremes<float> extremes = dsp::MinMax(samples);
  if (!(reach > 0) || (!is_clipped(extremes.min) && !is_clipped(extremes.max))) return false;
  return static_cast<double>(std::ranges::count_if(samples, is_clipped)) >
         tolerated_share * static_cast<double>(samples.size());
}

JournalEntry OverloadOf(const CHANNELINFO& sensor) {
  return {"Перегрузка измерительного канала " + sensor.name, kRefusalColor};
}

}  // namespace qelora::shaker
