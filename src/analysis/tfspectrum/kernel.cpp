#include "analysis/tfspectrum/kernel.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"
#include "dsp/vectorised.h"
#include "dsp/window.h"

namespace qelora::tfspectrum {
namespace {

using Sample = std::complex<float>;

/// So many lags are summed at once, each in a lane of its own.
constexpr int kLagsAtOnce = 8;

std::vector<float> Hamming(int length) {
  if (length == 3) return {0.08f, 1, 0.08f};
  std::vector<float> weights(length);
  for (int i = 0; i < length; ++i) {
    weights[i] = static_cast<float>(dsp::WindowWeight(dsp::WindowKind::kHamming, i, length));
  }
  return weights;
}

/// How much of a tone the heterodyne's Hann window lets through that is off the centre by so many cycles in it.
double DroopAt(double cycles) {
  const double angle = std::numbers::pi * cycles;
  return cycles == 0 ? 1 : std::sin(angle) / (angle * (1 - cycles * cycles));
}

/// For each lane, the sum over u of weights[u] * later[u + lane] * conj(earlier[lane - u]).
QELORA_VECTORISED std::array<Sample, kLagsAtOnce> SumLags(std::span<const float> weights, const float* later_re,
                                                          const float* later_im, const float* earlier_re,
                                                          const float* earlier_im) {
  float re[kLagsAtOnce] = {};
  float im[kLagsAtOnce] = {};
  for (const float weight : weights) {
    for (int lane = 0; lane < kLagsAtOnce; ++lane) {
      re[lane] += weight * (later_re[lane] * earlier_re[lane] + later_im[lane] * earlier_im[lane]);
      im[lane] += weight * (later_im[lane] * earlier_re[lane] - later_re[lane] * earlier_im[lane]);
    }
    ++later_re, ++later_im, --earlier_re, --earlier_im;
  }
  std::array<Sample, kLagsAtOnce> sums;
  for (int lane = 0; lane < kLagsAtOnce; ++lane) sums[lane] = {re[lane], im[lane]};
  return sums;
}

}  // namespace

Kernel::Kernel(Transform transform, int length)
    : transform_(transform), length_(length), fft_(length), scales_(length - length / 4, 1) {
  if (transform == Transform::kWignerVille) taper_.assign(length, 1);
  if (transform == Transform::kPseudoWignerVille) taper_ = Hamming(length);
  if (transform == Transform::kReducedInterference) {
    time_window_ = Hamming(length / 10);
    lag_window_ = Hamming(length / 4);
    for (std::vector<float>* part : {&re_, &im_, &reversed_re_, &reversed_im_}) part->resize(length + kLagsAtOnce);
  }

  std::vector<float> row(scales_.size());
  MakeRow(std::vector<Sample>(length, 1), row);
  // Without a time window there are only zeros.
  const double of_unit_tone = std::max(dsp::Maximum(row).value, 1.0f);
  for (int column = 0; column < std::ssize(scales_); ++column) {
    const double cycles = 3.0 * (length / 8 + column + 1 - length / 2) / length;
    scales_[column] = static_cast<float>(std::numbers::sqrt2 / 2 / of_unit_tone / DroopAt(cycles));
  }
}

void Kernel::MakeRow(std::span<const Sample> baseband, std::span<float> row) {
  const bool has_two_slices = transform_ != Transform::kReducedInterference;
  has_two_slices ? MultiplyTwoSlices(baseband) : SmoothLagProducts(baseband);
  const std::span<const Sample> bins = fft_.Forward();

  for (int column = 0; column < std::ssize(row); ++column) {
    // Read backward from the middle, which undoes the heterodyne's reversal.
    const int bin = (length_ + length_ / 2 - 1 - length_ / 8 - column) % length_;
    const double re = bins[bin].real();
    const double im = bins[has_two_slices ? (length_ - bin) % length_ : bin].imag();
    row[column] = static_cast<float>(std::sqrt(std::sqrt(re * re + im * im)) * scales_[column]);
  }
}

// The transform of each slice is real, so the second travels as the imaginary part, with its lags reversed.
void Kernel::MultiplyTwoSlices(std::span<const Sample> baseband) {
  const auto product = [&](int centre, int lag) {
    return baseband[centre + lag] * std::conj(baseband[centre - lag]) * (taper_[centre + lag] * taper_[centre - lag]);
  };
  constexpr Sample kJ(0, 1);
  const std::span<Sample> lags = fft_.Samples();
  const int centre = length_ / 2 - 1;
  lags[0] = {product(centre, 0).real(), product(centre + 1, 0).real()};
  for (int lag = 1; lag <= centre; ++lag) {
    const Sample first = product(centre, lag);
    const Sample second = product(centre + 1, lag);
    lags[lag] = first + kJ * std::conj(second);
    lags[length_ - lag] = std::conj(first) + kJ * second;
  }
}

void Kernel::SmoothLagProducts(std::span<const Sample> baseband) {
  if (time_window_.empty()) return;
  for (int i = 0; i < length_; ++i) {
    re_[i] = reversed_re_[length_ - 1 - i] = baseband[i].real();
    im_[i] = reversed_im_[length_ - 1 - i] = baseband[i].imag();
  }

  // The window ends one sample before the newest, and the smoothing runs forward from `start`.
  const int last_lag = static_cast<int>(lag_window_.size()) / 2;
  const int start = length_ / 2 + last_lag - 2;
  const std::span<Sample> lags = fft_.Samples();
  for (int first = 0; first <= last_lag; first += kLagsAtOnce) {
    const int later = start + first;
    const int earlier = length_ - 1 - start + first;
    const auto sums = SumLags(time_window_, &re_[later], &im_[later], &reversed_re_[earlier], &reversed_im_[earlier]);
    for (int lag = first; lag <= std::min(last_lag, first + kLagsAtOnce - 1); ++lag) {
      const Sample sum = sums[lag - first];
      if (lag == 0) {
        // Only this one is a mean; the others are sums.
        lags[0] = sum / static_cast<float>(dsp::Sum(time_window_));
      } else {
        lags[lag] = sum * lag_window_[last_lag + lag - 2];
        lags[length_ - lag] = std::conj(sum) * lag_window_[last_lag - lag];
      }
    }
  }
}

}  // namespace qelora::tfspectrum
