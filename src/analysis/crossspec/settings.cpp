#include "analysis/crossspec/settings.h"

#include <algorithm>
#include <bit>

#include "analysis/common/block_length.h"
#include "analysis/common/validation.h"

namespace qelora::crossspec {
namespace {

using analysis::Transform;

constexpr int kLongestDiscreteBlock = 32'767;

void ValidateLength(Settings& settings) {
  const bool fast = settings.transform == Transform::kFast;
  const int longest =
      std::min(fast ? kLongestFastBlock : kLongestDiscreteBlock, analysis::LongestBlock(settings.decade));
  settings.block_length = analysis::LengthRules{settings.transform, longest}.Fit(settings.block_length);
  const auto power_of_two = static_cast<int>(std::bit_floor<unsigned>(settings.block_length));
  settings.padded_length = fast ? power_of_two : 4 * power_of_two;
}

}  // namespace

void Validate(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  analysis::ResolveChannelPair(settings, in_use, channels);
  analysis::LimitChoice(settings.window);
  frame::Limit(settings.decade, 0, analysis::kDecades - 1);
  analysis::LimitChoice(settings.integration);
  analysis::LimitChoice(settings.averaging);
  analysis::LimitChoice(settings.transform);
  frame::Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  ValidateLength(settings);
}

}  // namespace qelora::crossspec
