#include "analysis/crosslag/peak_compensator.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "dsp/power.h"
#include "dsp/statistics.h"

namespace qelora::crosslag {

PeakCompensator::PeakCompensator(std::size_t length)
    : source_(length), target_(length), power_(length / 2 + 1), cross_(length / 2 + 1) {}

void PeakCompensator::Subtract(std::span<const float> source, std::span<float> target) {
  constexpr float kWeakestShare = 1e-4f;  // Lines 40 dB below the strongest predict nothing.
  constexpr int kBinsPerHalfWidth = 200;

  std::ranges::copy(source, source_.Samples().begin());
  std::ranges::copy(target, target_.Samples().begin());
  const std::span<std::complex<float>> bins = source_.Forward();
  dsp::Power(bins, power_);
  dsp::CrossPower(target_.Forward(), bins, cross_);
  const int last = static_cast<int>(bins.size()) - 1;
  const float threshold = kWeakestShare * dsp::Maximum(std::span(power_).first(last)).value;

  // Sums over a window that slides along the spectrum, which is mirrored at both ends.
  double power_sum = 0;
  std::complex<double> cross_sum;
  const auto count = [&](int bin, double sign) {
    const int inside = bin > last ? 2 * last - bin : std::abs(bin);
    power_sum += sign * power_[inside];
    cross_sum += sign * std::complex<double>(cross_[inside]);
  };
  const int half_width = last / kBinsPerHalfWidth;
  for (int bin = -half_width; bin < half_width; ++bin) count(bin, 1);
  for (int bin = 0; bin < last; ++bin) {
    count(bin + half_width, 1);
    const bool predicts = power_sum > 0 && power_[bin] > threshold;
    bins[bin] *= predicts ? std::complex<float>(cross_sum / power_sum) : 0;
    count(bin - half_width, -1);
  }
  // The prediction is twice the real part of the positive frequencies, of which 0 Hz is one and the last bin none.
  bins.front() = 2 * bins.front().real();
  bins.back() = 0;
  std::ranges::transform(target, source_.Inverse(), target.begin(), std::minus());
}

}  // namespace qelora::crosslag
