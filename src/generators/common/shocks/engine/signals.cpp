#include "generators/common/shocks/engine/signals.h"

#include <algorithm>

#include "dsp/statistics.h"
#include "generators/common/control/motion.h"

namespace qelora::shaker {

PeakMotion ComputeVelocityDisplacement(std::span<const float> record, double rate_hz, const QString& unit) {
  DoubleIntegrator integrator;
  integrator.Integrate(record, 0, GravitiesPerUnit(unit), rate_hz);
  return {static_cast<float>(dsp::MinMax(integrator.VelocityMmS()).Peak()),
          static_cast<float>(dsp::MinMax(integrator.DisplacementMm()).Peak())};
}

float MeanWithoutKnocks(std::vector<float> values) {
  std::ranges::sort(values);
  const float most = 2 * values[values.size() / 2];
  return static_cast<float>(dsp::Mean({values.begin(), std::ranges::upper_bound(values, most)}));
}

void SubtractHum(std::span<float> record, std::span<const float> before, std::span<const float> rest) {
  const double offset = dsp::Mean(before);
  std::vector<float> quiet(record.begin(), record.end());
  for (std::size_t i = 0; i < quiet.size(); ++i) quiet[i] -= static_cast<float>(before[i % before.size()] - offset);
  const std::span quiet_rest = std::span(quiet).subspan(rest.data() - record.data(), rest.size());
  if (dsp::StandardDeviation(quiet_rest) < dsp::StandardDeviation(rest)) std::ranges::copy(quiet, record.begin());
}

}  // namespace qelora::shaker
