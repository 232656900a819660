#include "analysis/histview/settings.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

namespace qelora::histview {
namespace {

template <typename Field>
void ResetUnlessWithin(Field& field, std::type_identity_t<Field> lowest, std::type_identity_t<Field> highest,
                       std::type_identity_t<Field> fallback) {
  if (!(field >= lowest && field <= highest)) field = fallback;
}

float FullScaleOf(const frame::ChannelInfo& channel) {
  return std::isnormal(channel.max_level) && channel.max_level > 0 ? channel.max_level : 1;
}

float WidestStepOn(const frame::ChannelInfo& channel) {
  return FullScaleOf(channel) / 10;
}

}  // namespace

Axis Settings::AxisOn(const frame::ChannelInfo& channel) const {
  return (by_voltage ? Axis::ByVoltage : Axis::ByCodes)(FullScaleOf(channel), channel.min_level, step);
}

Laws Settings::ShownLaws() const {
  return {normal_law != 0, harmonic_law != 0, chi_square_law != 0, degrees_of_freedom};
}

SlidingCounts Settings::NewCounts(const frame::ChannelInfo& channel) const {
  const double slot_length = std::max(1.0, double{averaging_s} * channel.rate_hz);
  return {AxisOn(channel), static_cast<std::size_t>(slot_length),
          static_cast<std::size_t>(std::ceil(interval_s / averaging_s))};
}

void Settings::LimitStep(const frame::ChannelInfo& channel) {
  if (by_voltage && !channel.own) step = std::min(step, WidestStepOn(channel));
}

void Validate(Settings& settings, const frame::ChannelInfo& channel) {
  for (std::uint8_t* on :
       {&settings.by_voltage, &settings.normal_law, &settings.chi_square_law, &settings.harmonic_law}) {
    *on = *on != 0;
  }
  ResetUnlessWithin(settings.y_mode, YMode::kCounts, YMode::kProbability, YMode::kCounts);
  ResetUnlessWithin(settings.degrees_of_freedom, 1, kMostDegreesOfFreedom, 2);

  if (!settings.by_voltage) {
    ResetUnlessWithin(settings.step, 1, kMostBits, 1);
  } else if (!channel.own) {
    const float finest = std::ldexp(FullScaleOf(channel), -kMostBits);
    ResetUnlessWithin(settings.step, finest, WidestStepOn(channel), finest);
  }

  const auto [fast_s, slow_s, slowest_s] = kAveragingSeconds;
  const float asked_s = settings.averaging_s;
  settings.averaging_s = asked_s > 9 && asked_s < 11 ? slowest_s : asked_s > 0.9f && asked_s < 1.1f ? slow_s : fast_s;
  ResetUnlessWithin(settings.interval_s, fast_s, kLongestIntervalSeconds, 10);
  if (settings.interval_s < settings.averaging_s) settings.averaging_s = fast_s;
}

}  // namespace qelora::histview
