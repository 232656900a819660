#include "measurements/vibgauge/channels.h"

#include <algorithm>
#include <numbers>
#include "measurements/common/rounding.h"

namespace qelora::vibgauge {
namespace {

constexpr float kTwoPi = 2 * std::numbers::pi_v<float>;
constexpr float kMillimetresInMetre = 1000;

/// The amplitudes of a vibration with this acceleration, each integrated at its own frequency.
PerQuantity<float> Integrals(float acceleration, float millimetres_in_unit, float first_hz, float second_hz) {
  const float velocity = acceleration * millimetres_in_unit / (kTwoPi * first_hz);
  return {acceleration, velocity, velocity / (kTwoPi * second_hz)};
}

/// For ranges a round figure does for g.
float RoughMillimetresInUnit(const frame::ChannelInfo& channel) {
  constexpr float kMillimetresInG = 10'000;
  const std::optional<AccelerationUnit> unit = AccelerationUnitOf(channel);
  return !unit ? 1 : unit == AccelerationUnit::kG ? kMillimetresInG : kMillimetresInMetre;
}

float RoundedLevel(float value) {
  return static_cast<float>(measurements::RoundToThreeDigits(value));
}

}  // namespace

std::optional<AccelerationUnit> AccelerationUnitOf(const frame::ChannelInfo& channel) {
  if (channel.own) return std::nullopt;
  if (channel.unit.contains("g")) return AccelerationUnit::kG;
  if (channel.unit.contains("м/с^2") || channel.unit.contains("m/c^2")) {
    return AccelerationUnit::kMetresPerSecondSquared;
  }
  return std::nullopt;
}

std::vector<int> ListAccelerationChannels(const frame::ChannelList& channels) {
  constexpr std::size_t kMostListed = 40;
  std::vector<int> listed;
  for (int i = 0; i < channels.Count() && listed.size() < kMostListed; ++i) {
    if (CarriesAcceleration(channels[i])) listed.push_back(i);
  }
  return listed;
}

PerQuantity<float> FullScale(const frame::ChannelInfo& channel, const Band& band) {
  constexpr double kLowestVelocityHz = 60;
  constexpr double kLowestDisplacementHz = 10;
  return Integrals(channel.max_level, RoughMillimetresInUnit(channel), std::max(band.low_hz, kLowestVelocityHz),
                   std::max(band.low_hz, kLowestDisplacementHz));
}

PerQuantity<float> ThresholdLimits(const frame::ChannelInfo& channel) {
  constexpr float kLowestHz = 0.5f;
  return Integrals(channel.max_level, RoughMillimetresInUnit(channel), kLowestHz, kLowestHz);
}

std::vector<frame::ResultKind> DescribeOutputs(const frame::ChannelInfo& channel, const Band& band) {
  const float highest_hz = channel.rate_hz / 2;
  const PerQuantity<float> most = FullScale(channel, band);
  const PerQuantity<float> least =
      Integrals(channel.min_level, RoughMillimetresInUnit(channel), highest_hz, highest_hz);
  const auto describe = [&](Quantity quantity, const QString& title, const QString& unit, float reference) {
    return frame::ResultKind{.title = title,
                             .unit = unit,
                             .max_level = RoundedLevel(most[quantity]),
                             .min_level = RoundedLevel(least[quantity]),
                             .reference = reference};
  };
  return {describe(kAcceleration, "Ускорение", channel.unit, channel.reference),
          describe(kVelocity, "Скорость", kVelocityUnit, 5e-5f),
          describe(kDisplacement, "Перемещение", kDisplacementUnit, 3e-5f),
          {.title = "СК", .unit = "лу", .max_level = 5, .min_level = 0.01f}};
}

}  // namespace qelora::vibgauge
