#include "generators/randshake/tone_answer.h"

#include <algorithm>
#include <cmath>

namespace qelora::randshake {
namespace {

/// The share by which any shaker's answer drifts in a second.
constexpr double kDrift = 0.01;
/// What is less than so many deviations may be noise.
constexpr double kDeviations = 2;
/// In power.
constexpr double kMostTurned = 100;
constexpr double kMeasuringError = 0.02;
/// A measurement so many deviations off is no noise: the answer has jumped.
constexpr double kJumpDeviations = 5;
/// Past the top of a resonance the answer turns back.
constexpr double kTrustInSlope = 0.6;
constexpr double kLeastShareLeft = 1.0 / 3;

}  // namespace

void ToneAnswer::Pass(double seconds, const Motion& motion) {
  if (!IsCertain()) slope_ = covariance_ = slope_variance_ = 0;
  answer_ = motion.factor * (answer_ + seconds * slope_);
  slope_ *= motion.factor;
  answer_variance_ += seconds * (2 * covariance_ + seconds * slope_variance_);
  covariance_ += seconds * slope_variance_;
  for (double* variance : {&answer_variance_, &covariance_, &slope_variance_}) *variance *= std::pow(motion.factor, 2);

  const double bend = IsCertain() ? std::pow(motion.bend * answer_, 2) : 0;
  answer_variance_ += bend * std::pow(seconds, 4) / 4 + std::pow(kDrift * answer_, 2) * seconds;
  covariance_ += bend * std::pow(seconds, 3) / 2;
  slope_variance_ += bend * std::pow(seconds, 2);
}

void ToneAnswer::Observe(const Observation& observation) {
  const auto& [mean_square, noise, count, drive_mv] = observation;
  const double power = drive_mv * drive_mv;
  const double expected = power * std::max(answer_, 0.0);
  const double scatter = noise * (noise + 2 * expected) / count + std::pow(kMeasuringError * expected, 2);
  const double variance = scatter / (power * power);

  const double surprise = (mean_square - noise) / power - answer_;
  // Then what was known is doubtful, by so many times.
  const double doubt = (std::pow(surprise / kJumpDeviations, 2) - variance) / answer_variance_;
  if (doubt > 1) {
    for (double* known : {&answer_variance_, &covariance_, &slope_variance_}) *known *= doubt;
  }
  const double total = answer_variance_ + variance;
  answer_ += answer_variance_ / total * surprise;
  slope_ += covariance_ / total * surprise;
  slope_variance_ -= covariance_ * covariance_ / total;
  covariance_ *= variance / total;
  answer_variance_ *= variance / total;
}

void ToneAnswer::Doubt() {
  answer_variance_ = std::max(answer_variance_, std::pow(kMostTurned * answer_, 2));
}

double ToneAnswer::After(double seconds) const {
  if (!IsCertain()) return kDeviations * std::sqrt(answer_variance_);
  return std::max(answer_ + kTrustInSlope * seconds * slope_, kLeastShareLeft * answer_);
}

bool ToneAnswer::IsCertain() const {
  return answer_ > kDeviations * std::sqrt(answer_variance_);
}

}  // namespace qelora::randshake
