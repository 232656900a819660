#include "generators/common/shocks/engine/signals.h"

#include "dsp/statistics.h"
#include "generators/common/control/motion.h"

namespace qelora::shaker {

PeakMotion ComputeVelocityDisplacement(std::span<const float> record, double rate_hz, const QString& unit) {
  DoubleIntegrator integrator;
  integrator.Integrate(record, 0, GravitiesPerUnit(unit), rate_hz);
  return {static_cast<float>(dsp::MinMax(integrator.VelocityMmS()).Peak()),
          static_cast<float>(dsp::MinMax(integrator.DisplacementMm()).Peak())};
}

}  // namespace qelora::shaker
