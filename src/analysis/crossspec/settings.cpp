#include "analysis/crossspec/settings.h"

#include <algorithm>
#include <bit>

#include "analysis/common/block_length.h"
#include "analysis/common/validation.h"
#include "frame/aligned_read.h"

namespace qelora::crossspec {
namespace {

using analysis::Transform;

constexpr int kLongestDiscreteBlock = 32'767;

void ValidateLength(Settings& settings, const frame::ChannelList& channels) {
  const bool fast = settings.transform == Transform::kFast;
  const int longest =
      std::min(fast ? kLongestFastBlock : kLongestDiscreteBlock, LongestDeliveredBlock(settings, channels));
  settings.block_length = analysis::LengthRules{settings.transform, longest}.Fit(settings.block_length);
  const auto power_of_two = static_cast<int>(std::bit_floor<unsigned>(settings.block_length));
  settings.padded_length = fast ? power_of_two : 4 * power_of_two;
}

}  // namespace

int LongestDeliveredBlock(const Settings& settings, const frame::ChannelList& channels) {
  const int longest = analysis::LongestBlock(settings.decade);
  const float first_hz = channels[settings.channels[0]].rate_hz;
  const float second_hz = channels[settings.channels[1]].rate_hz;
  if (first_hz == second_hz || !(first_hz > 0) || !(second_hz > 0)) return longest;
  const double half_s = frame::AlignedRingSeconds(second_hz, first_hz, settings.decade) / 2;
  const double samples = half_s * analysis::DecadeRate(first_hz, settings.decade);
  return static_cast<int>(std::min<std::int64_t>(frame::WholeSamples(samples), longest));
}

void Validate(Settings& settings, const frame::ChannelList& channels) {
  analysis::LimitChoice(settings.window);
  frame::Limit(settings.decade, 0, analysis::kDecades - 1);
  analysis::LimitChoice(settings.integration);
  analysis::LimitChoice(settings.averaging);
  analysis::LimitChoice(settings.transform);
  frame::Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  ValidateLength(settings, channels);
}

}  // namespace qelora::crossspec
