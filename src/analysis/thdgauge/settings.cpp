#include "analysis/thdgauge/settings.h"

#include <algorithm>

#include "analysis/common/validation.h"
#include "platform/text.h"

namespace qelora::thdgauge {
namespace {

constexpr int kLongestBlock = 50'000;
/// For an interval that holds less than one sample.
constexpr int kFallbackBlock = 1024;
constexpr std::array<double, server::kDecades> kShortestIntervalSeconds = {0.001, 0.01, 0.1, 1, 1};
constexpr float kLargestLevel = 1e30f;

double DecadeRateHz(const Settings& settings, double full_rate_hz) {
  return full_rate_hz / server::kDecadeFactors[settings.decade];
}

}  // namespace

void Validate(Settings& settings, const frame::ChannelList& channels) {
  using frame::Limit;
  analysis::LimitSwitches({&settings.decibels, &settings.reference_disabled, &settings.polar});
  Limit(settings.decade, 0, server::kDecades - 1);
  const double rate_hz = DecadeRateHz(settings, channels[settings.channel].rate_hz);
  Limit(settings.interval_s, kShortestIntervalSeconds[settings.decade], kLongestBlock / (rate_hz > 0 ? rate_hz : 1));
  platform::TerminateField(settings.description);

  Limit(settings.x_start, 0, kPeriodDegrees);
  Limit(settings.x_span, 0, kPeriodDegrees);
  for (float& span : settings.y_span) Limit(span, 0, kLargestLevel);
  for (float& start : settings.y_start) Limit(start, -kLargestLevel, kLargestLevel);
}

frame::ReadPlan PlanFor(const Settings& settings, double full_rate_hz) {
  constexpr double kRoundingSlack = 1e-6;
  const double samples = settings.interval_s * DecadeRateHz(settings, full_rate_hz) + kRoundingSlack;
  return {.channels = {settings.channel},
          .step_s = 1,
          .length = samples >= 1 ? static_cast<int>(std::min<double>(samples, kLongestBlock)) : kFallbackBlock,
          .decade = settings.decade,
          .start = frame::StartRule::kPastSecond};
}

}  // namespace qelora::thdgauge
