#include "registration/autolog/setup/generator.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/bytes.h"
#include "platform/saturated.h"

namespace qelora::autolog {
namespace {

constexpr int kFewestPeriodSamples = 4;
constexpr int kMostPeriodSamples = 6000;
constexpr double kMostRmsSteps = 20'000;

bool IsWideDac(const DacFacts& dac) {
  return dac.bits > 16;
}

double StepMillivolts(const DacFacts& dac) {
  return 1000 * (dac.first_output_volts_per_step > 0 ? dac.first_output_volts_per_step : dac.volts_per_step);
}

/// The lower frequency limit is the same for every DAC, though a wide one's period has half as many samples at most.
Sine LimitSine(const Sine& sine, double rate_hz, double most_rms_mv, double most_offset_mv) {
  return {std::max(std::min(sine.hz, rate_hz / kFewestPeriodSamples), rate_hz / kMostPeriodSamples),
          std::max(std::min(sine.rms_mv, most_rms_mv), 0.0),
          std::max(std::min(sine.offset_mv, most_offset_mv), -most_offset_mv)};
}

}  // namespace

Sine LimitForEntry(const Sine& sine, const DacFacts& dac) {
  const double step_mv = dac.volts_per_step * 1000 * (IsWideDac(dac) ? 65'536 : 1);
  return LimitSine(sine, dac.rate_hz, step_mv * kMostRmsSteps, step_mv * 32'768);
}

Sine LimitForCard(const Sine& sine, const DacFacts& dac) {
  const double step_mv = StepMillivolts(dac) * (IsWideDac(dac) ? 32'768 : 1);
  return LimitSine(sine, dac.rate_hz, step_mv * kMostRmsSteps, step_mv * 30'000);
}

QByteArray GeneratorSignal(const Sine& sine, const DacFacts& dac) {
  constexpr double kTurn = 6.283184;
  // A frequency at its lower limit is a rounded quotient, and must still give the longest period.
  const double period = dac.rate_hz / sine.hz * (1 + 1e-12);
  const int count =
      std::clamp(platform::Saturated<int>(period), kFewestPeriodSamples, kMostPeriodSamples / (IsWideDac(dac) ? 2 : 1));
  const double step_mv = StepMillivolts(dac);
  QByteArray bytes;
  for (int sample = 0; sample < count; ++sample) {
    const double level_mv = std::sin(sample * kTurn / count) * sine.rms_mv * std::numbers::sqrt2 + sine.offset_mv;
    const double steps = step_mv > 0 ? level_mv / step_mv : 0;
    if (IsWideDac(dac)) {
      bytes.append(platform::BytesOf(platform::Saturated<std::int32_t>(steps)));
    } else {
      bytes.append(platform::BytesOf(platform::Saturated<std::int16_t>(steps)));
    }
  }
  return bytes;
}

}  // namespace qelora::autolog
