#pragma once

#include <QString>
#include <span>
#include <vector>

/// Acceleration, velocity and displacement, and the curves of profiles.
namespace qelora::shaker {

/// m/s² in one g.
inline constexpr double kStandardGravity = 9.80665;

inline constexpr char kMetricAccelerationUnit[] = "м/с^2";

/// Whether a channel in this unit measures acceleration.
bool IsAccelerationUnit(const QString& unit);
/// What turns a sensor's samples into g: any unit but "g" counts as m/s².
double GravitiesPerUnit(const QString& unit);
/// An acceleration as a sentence has it: with one decimal, and below 10 with the second of an editor's field where that
/// is not 0.
QString AccelerationText(double acceleration);

void SubtractOffset(std::span<float> samples, double offset);

/// The amplitudes of a sine of this acceleration.
double SineVelocityMS(double acceleration_g, double frequency_hz);
double SineDisplacementMm(double acceleration_g, double frequency_hz);

/// The value at `x` on the line through two points that is straight on logarithmic axes. All must be above 0. Where
/// both points have one `x`, it is `y1`.
double InterpolateLogLog(double x, double x1, double y1, double x2, double y2);

/// Integrates a block of acceleration twice. Each integral is taken about its own mean.
class DoubleIntegrator {
 public:
  /// `offset` is what the sensor reads at rest, in the unit of the samples.
  void Integrate(std::span<const float> acceleration, double offset, double gravities_per_unit, double rate_hz);

  /// Of the last block.
  std::span<const double> VelocityMmS() const { return velocity_; }
  std::span<const double> DisplacementMm() const { return displacement_; }

 private:
  std::vector<double> velocity_;
  std::vector<double> displacement_;
};

}  // namespace qelora::shaker
