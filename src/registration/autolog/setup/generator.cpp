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
constexpr double kMostOffsetSteps = 30'000;

bool IsWideDac(const DacFacts& dac) {
  return dac.bits > 16;
}

double StepMillivolts(const DacFacts& dac) {
  return 1000 * (dac.first_output_volts_per_step > 0 ? dac.first_output_volts_per_step : dac.volts_per_step);
}

int PeriodSamples(double hz, const DacFacts& dac) {
  // A playable frequency is a rounded quotient, which config.par keeps as a float, and must give its own period again.
  const double period = dac.rate_hz / std::max(0.0, hz) * (1 + 1e-7);
  return std::clamp(platform::Saturated<int>(period), kFewestPeriodSamples,
                    kMostPeriodSamples / (IsWideDac(dac) ? 2 : 1));
}

}  // namespace

Sine PlayableSine(const Sine& sine, const DacFacts& dac) {
  const double step_mv = StepMillivolts(dac) * (IsWideDac(dac) ? 32'768 : 1);
  const double most_offset_mv = step_mv * kMostOffsetSteps;
  return {dac.rate_hz / PeriodSamples(sine.hz, dac), std::clamp(sine.rms_mv, 0.0, step_mv * kMostRmsSteps),
          std::clamp(sine.offset_mv, -most_offset_mv, most_offset_mv)};
}

QByteArray GeneratorSignal(const Sine& sine, const DacFacts& dac) {
  constexpr double kTurn = 6.283184;
  const auto [hz, rms_mv, offset_mv] = PlayableSine(sine, dac);
  const int count = PeriodSamples(hz, dac);
  const double step_mv = StepMillivolts(dac);
  QByteArray bytes;
  for (int sample = 0; sample < count; ++sample) {
    const double level_mv = std::sin(sample * kTurn / count) * rms_mv * std::numbers::sqrt2 + offset_mv;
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
