#include "analysis/crossspec/settings.h"

#include <algorithm>
#include <bit>

#include "analysis/common/block_length.h"

namespace qelora::crossspec {
namespace {

using analysis::Averaging;
using analysis::Integration;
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
  for (std::size_t i = 0; i < settings.channels.size(); ++i) {
    const bool kept = settings.channels[i] == in_use.channels[i];
    settings.channel_ids[i] = kept ? in_use.channel_ids[i] : frame::kUnknownChannelId;
    channels.Resolve(settings.channels[i], settings.channel_ids[i]);
  }
  if (settings.window < dsp::WindowKind::kRectangular || settings.window > dsp::WindowKind::kKaiser) {
    settings.window = dsp::WindowKind::kRectangular;
  }
  frame::Limit(settings.decade, 0, analysis::kDecades - 1);
  frame::Limit(settings.integration, Integration::kSecondDerivative, Integration::kDoubleIntegral);
  frame::Limit(settings.averaging, Averaging::kLinear, Averaging::kExponential);
  frame::Limit(settings.transform, Transform::kFast, Transform::kDiscrete);
  frame::Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  ValidateLength(settings);
}

QString CrossUnit(const QString& first_unit, const QString& second_unit, Integration integration) {
  constexpr const char* kSuffixes[] = {"/с^2", "/с", "", " с", " с^2"};
  return first_unit + "*" + second_unit + kSuffixes[static_cast<int>(integration)];
}

}  // namespace qelora::crossspec
