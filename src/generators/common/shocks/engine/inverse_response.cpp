#include "generators/common/shocks/engine/inverse_response.h"

#include <algorithm>
#include <bit>
#include <numbers>

#include "dsp/arithmetic.h"
#include "dsp/median.h"
#include "dsp/power.h"
#include "dsp/statistics.h"
#include "generators/common/control/motion.h"

namespace qelora::shaker {
namespace {

/// Keeps the logarithm of the magnitude finite.
constexpr float kLeastMagnitude = 0.001f;

/// Takes out up to three turns. A step counts as a wrap only well beyond half a turn.
void UnwrapPhase(std::vector<float>& phase) {
  constexpr float kWrap = 4;
  constexpr float kTurn = 2 * std::numbers::pi_v<float>;
  for (int pass = 0; pass < 3; ++pass) {
    for (std::size_t bin = 1; bin < phase.size(); ++bin) {
      if (phase[bin] - phase[bin - 1] > kWrap) phase[bin] -= kTurn;
      if (phase[bin] - phase[bin - 1] < -kWrap) phase[bin] += kTurn;
    }
  }
}

}  // namespace

std::size_t FftSizeFor(double rate_hz) {
  return std::bit_ceil(static_cast<std::size_t>(rate_hz) + 1);
}

ResponseEstimator::ResponseEstimator(const Parameters& parameters)
    : parameters_(parameters),
      fft_(parameters.record_length),
      correlation_(parameters.record_length),
      cross_(parameters.record_length / 2),
      power_(cross_.size()) {}

InverseResponse ResponseEstimator::EstimateInverseResponse(std::span<const float> drive,
                                                           std::span<const float> response) {
  const Bins x = Transform(drive, 0);
  const std::ptrdiff_t delay = FindDelay(x, Transform(response, 0));
  const Bins y = Transform(response, delay);
  Bins cross(x.size());
  dsp::CrossPower(x, y, cross);
  dsp::Accumulate(cross_, 1, cross, parameters_.scale);
  std::vector<float> power(y.size());
  dsp::Power(y, power);
  dsp::Add(power_, power);

  InverseResponse inverse{.delay_s = static_cast<double>(delay) / parameters_.rate_hz};
  for (const std::complex<float> bin : Quotient()) {
    inverse.magnitude.push_back(std::abs(bin) + kLeastMagnitude);
    inverse.phase.push_back(std::arg(bin));
  }
  inverse.phase[0] = 0;
  UnwrapPhase(inverse.phase);
  SmoothAndDecimate(inverse.phase);
  dsp::MedianFilter(inverse.phase, 5);
  dsp::MedianFilter(inverse.phase, 9);
  // The higher the frequency, the wider a shaker's resonances are, and the more smoothing they bear.
  SmoothAndDecimate(inverse.magnitude);
  dsp::MedianFilter(std::span(inverse.magnitude).subspan(parameters_.record_length / 400), 5);
  dsp::MedianFilter(std::span(inverse.magnitude).subspan(parameters_.record_length / 100), 9);
  return inverse;
}

bool ResponseEstimator::HasAnswer(std::span<const float> drive, std::span<const float> response) {
  constexpr double kLeastAboveChance = 3;
  const std::vector<double> heights = Correlate(Transform(drive, 0), Transform(response, 0));
  // At a delay that cannot be, there is only chance.
  const std::span early = std::span(heights).first(heights.size() / 4);
  const std::span chance = std::span(heights).subspan(early.size(), heights.size() / 2);
  const std::span late = std::span(heights).last(early.size());
  return std::max(std::ranges::max(early), std::ranges::max(late)) > kLeastAboveChance * std::ranges::max(chance);
}

ResponseEstimator::Bins ResponseEstimator::Transform(std::span<const float> record, std::ptrdiff_t shift) {
  const std::span<float> samples = fft_.Samples();
  std::ranges::rotate_copy(record, record.begin() + (shift < 0 ? shift + std::ssize(record) : shift), samples.begin());
  SubtractOffset(samples, dsp::Mean(samples));
  const auto bins = fft_.Forward().first(cross_.size());
  return {bins.begin(), bins.end()};
}

/// A one-sided spectrum gives the envelope.
std::vector<double> ResponseEstimator::Correlate(const Bins& drive, const Bins& response) {
  dsp::CrossPower(response, drive, correlation_.Bins().first(drive.size()));
  std::vector<double> heights;
  for (const std::complex<double> value : correlation_.Inverse()) heights.push_back(std::norm(value));
  return heights;
}

std::ptrdiff_t ResponseEstimator::FindDelay(const Bins& drive, const Bins& response) {
  const std::vector<double> heights = Correlate(drive, response);
  const std::ptrdiff_t length = std::ssize(heights);
  const auto height = [&](std::ptrdiff_t lag) { return heights[(lag + length) % length]; };
  std::ptrdiff_t delay = -length / 4;
  for (std::ptrdiff_t lag = delay; lag < length / 4; ++lag) {
    if (height(lag) > height(delay)) delay = lag;
  }
  return delay;
}

ResponseEstimator::Bins ResponseEstimator::Quotient() const {
  std::vector<float> power = power_;
  dsp::MedianFilter(power, 9);
  const auto bin_of = [&](double hz) {
    return static_cast<std::size_t>(static_cast<double>(parameters_.record_length) * hz / parameters_.rate_hz);
  };
  Bins quotient(cross_.size());
  const std::size_t end = std::min(bin_of(parameters_.high_hz) + 1, quotient.size());
  for (std::size_t bin = bin_of(parameters_.low_hz); bin < end; ++bin) {
    if (power[bin] > 0) quotient[bin] = cross_[bin] / power[bin];
  }
  return quotient;
}

void ResponseEstimator::SmoothAndDecimate(std::vector<float>& values) const {
  dsp::MedianFilter(values, 7);
  const std::size_t step = parameters_.decimation;
  for (std::size_t bin = 0; bin < values.size() / step; ++bin) {
    values[bin] = static_cast<float>(dsp::Mean(std::span(values).subspan(bin * step, step)));
  }
  values.resize(values.size() / step);
}

}  // namespace qelora::shaker
