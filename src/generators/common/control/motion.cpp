#include "generators/common/control/motion.h"

#include <cmath>
#include <numbers>
#include <numeric>

#include "dsp/convert.h"

namespace qelora::shaker {
namespace {

/// mm/s² in one g, as the guards of the shaker reckon it.
constexpr double kRoundedGravityMm = 9810;

/// Turns the values into their running sum times `step`, less its mean.
void SumAboutMean(std::vector<double>& values, double step) {
  std::partial_sum(values.begin(), values.end(), values.begin());
  const double mean = std::reduce(values.begin(), values.end()) / static_cast<double>(values.size());
  for (double& value : values) value = (value - mean) * step;
}

}  // namespace

bool IsAccelerationUnit(const QString& unit) {
  return unit == "g" || unit == kMetricAccelerationUnit;
}

double GravitiesPerUnit(const QString& unit) {
  return unit == "g" ? 1 : 1 / kStandardGravity;
}

QString AccelerationText(double acceleration) {
  const QString text = QString::number(acceleration, 'f', 2);
  return acceleration < 10 && !text.endsWith('0') ? text : QString::number(acceleration, 'f', 1);
}

void SubtractOffset(std::span<float> samples, double offset) {
  dsp::Convert(samples, samples, 1, static_cast<float>(offset));
}

double SineVelocityMS(double acceleration_g, double frequency_hz) {
  return acceleration_g * kStandardGravity / (2 * std::numbers::pi * frequency_hz);
}

double SineDisplacementMm(double acceleration_g, double frequency_hz) {
  return 1000 * SineVelocityMS(acceleration_g, frequency_hz) / (2 * std::numbers::pi * frequency_hz);
}

double InterpolateLogLog(double x, double x1, double y1, double x2, double y2) {
  return x1 == x2 ? y1 : y1 * std::pow(x / x1, std::log(y2 / y1) / std::log(x2 / x1));
}

void DoubleIntegrator::Integrate(std::span<const float> acceleration, double offset, double gravities_per_unit,
                                 double rate_hz) {
  velocity_.assign(acceleration.begin(), acceleration.end());
  for (double& value : velocity_) value -= offset;
  SumAboutMean(velocity_, gravities_per_unit * kRoundedGravityMm / rate_hz);
  displacement_ = velocity_;
  SumAboutMean(displacement_, 1 / rate_hz);
}

}  // namespace qelora::shaker
