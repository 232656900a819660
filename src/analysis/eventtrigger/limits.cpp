#include "analysis/eventtrigger/limits.h"

#include <algorithm>
#include <cmath>

#include "dsp/iir/band.h"
#include "frame/settings_block.h"

namespace qelora::eventtrigger {
namespace {

constexpr float kFewestWindowSamples = 10;
/// Of the longest history, for both windows together.
constexpr float kUsableShare = 0.9f;

}  // namespace

Band CConfineParamEventtrigger::ClampBand(Band wanted, EditedEdge edited) const {
  const float low_hz = ClampEdge(wanted.low_hz);
  const float high_hz = ClampEdge(wanted.high_hz);
  if (low_hz <= high_hz) return {low_hz, high_hz};
  return {edited == EditedEdge::kHigh ? low_hz : high_hz, edited == EditedEdge::kLow ? high_hz : low_hz};
}

Windows CConfineParamEventtrigger::ShortestWindows() const {
  const float short_s = kFewestWindowSamples / rate_hz_;
  return {short_s, short_s * kLeastWindowRatio};
}

Windows CConfineParamEventtrigger::LongestWindows() const {
  const float both_s = kLongestHistory / rate_hz_ * kUsableShare;
  return {both_s / (kLeastWindowRatio + 1), both_s * kLeastWindowRatio / (kLeastWindowRatio + 1)};
}

Windows CConfineParamEventtrigger::ClampWindows(Windows wanted) const {
  const Windows shortest = ShortestWindows();
  const Windows longest = LongestWindows();
  if (!(wanted.short_s < wanted.long_s)) {
    return {std::sqrt(longest.short_s * shortest.short_s), std::sqrt(longest.long_s * shortest.long_s)};
  }
  frame::Limit(wanted.short_s, shortest.short_s, longest.short_s);
  frame::Limit(wanted.long_s, kLeastWindowRatio * wanted.short_s, longest.long_s);
  return wanted;
}

std::int32_t CConfineParamEventtrigger::SamplesIn(float seconds) const {
  return static_cast<std::int32_t>(double{seconds} * rate_hz_ * (1 + 1e-6));
}

std::int32_t CConfineParamEventtrigger::ClampCompression(double wanted) const {
  constexpr double kUsualLowest = 400;
  constexpr double kUsualHighest = 4000;
  const double lowest = std::max<double>(kUsualLowest, std::trunc(rate_hz_));
  frame::Limit(wanted, lowest, lowest < kUsualHighest ? kUsualHighest : 10 * lowest);
  return static_cast<std::int32_t>(wanted);
}

float CConfineParamEventtrigger::ClampEdge(float edge_hz) const {
  // The filter takes an edge of zero for none, but the detector always has both.
  constexpr float kNearlyZeroHz = 1e-20f;
  dsp::CIirFiltrBand band;
  band.SetSampleFreq(&rate_hz_);
  return band.ClampFrequency(edge_hz > 0 ? edge_hz : kNearlyZeroHz);
}

}  // namespace qelora::eventtrigger
