#include "analysis/bands/band_filter.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "dsp/vectorised.h"

namespace qelora::analysis {
namespace {

/// One register of AVX2.
using Lanes = float __attribute__((vector_size(32)));
constexpr int kLanes = sizeof(Lanes) / sizeof(float);
/// Two sums for each product keep the multipliers busy while an addition is under way.
constexpr int kStride = 2 * kLanes;

/// Sums of samples times coefficients, lane by lane.
struct DotProduct {
  Lanes even{};
  Lanes odd{};

  void Add(const float* samples, const float* kernel) {
    AddLanes(even, samples, kernel);
    AddLanes(odd, samples + kLanes, kernel + kLanes);
  }

  double Total() const {
    Lanes sum = even + odd;
    sum += __builtin_shufflevector(sum, sum, 4, 5, 6, 7, 0, 1, 2, 3);
    sum += __builtin_shufflevector(sum, sum, 2, 3, 0, 1, 6, 7, 4, 5);
    return sum[0] + sum[1];
  }

  static void AddLanes(Lanes& sum, const float* samples, const float* kernel) {
    Lanes values, coefficients;
    std::memcpy(&values, samples, sizeof values);
    std::memcpy(&coefficients, kernel, sizeof coefficients);
    sum += values * coefficients;
  }
};

/// A filter's output for one window: the amplitude and phase of the signal in the band.
struct Phasor {
  DotProduct in_phase;
  DotProduct quadrature;

  void Add(const float* samples, const float* in_phase_kernel, const float* quadrature_kernel) {
    in_phase.Add(samples, in_phase_kernel);
    quadrature.Add(samples, quadrature_kernel);
  }
};

/// From a sum of squared amplitudes.
float MeanSquare(double sum, const Windows& windows) {
  return static_cast<float>(0.5 * sum / windows.count);
}

QELORA_VECTORISED float SlideOne(const float* in_phase, const float* quadrature, int reach, const float* samples,
                                 Windows windows) {
  double sum = 0;
  for (int window = 0; window < windows.count; ++window) {
    const int start = windows.first + window * windows.hop;
    Phasor phasor;
    for (int i = 0; i < reach; i += kStride) phasor.Add(samples + start + i, in_phase + i, quadrature + i);
    const double real = phasor.in_phase.Total(), imaginary = phasor.quadrature.Total();
    sum += real * real + imaginary * imaginary;
  }
  return MeanSquare(sum, windows);
}

QELORA_VECTORISED BandCross SlideTwo(const float* in_phase, const float* quadrature, int reach, const float* first,
                                     const float* second, Windows windows) {
  double magnitude = 0, first_power = 0, second_power = 0, real = 0, imaginary = 0;
  for (int window = 0; window < windows.count; ++window) {
    const int start = windows.first + window * windows.hop;
    Phasor a, b;
    for (int i = 0; i < reach; i += kStride) {
      a.Add(first + start + i, in_phase + i, quadrature + i);
      b.Add(second + start + i, in_phase + i, quadrature + i);
    }
    const double a_re = a.in_phase.Total(), a_im = a.quadrature.Total();
    const double b_re = b.in_phase.Total(), b_im = b.quadrature.Total();
    const double a_squared = a_re * a_re + a_im * a_im, b_squared = b_re * b_re + b_im * b_im;
    magnitude += std::sqrt(a_squared * b_squared);
    first_power += a_squared;
    second_power += b_squared;
    real += a_re * b_re + a_im * b_im;
    imaginary += a_re * b_im - a_im * b_re;
  }
  return {.magnitude = MeanSquare(magnitude, windows),
          .first = MeanSquare(first_power, windows),
          .second = MeanSquare(second_power, windows),
          .real = MeanSquare(real, windows),
          .imaginary = MeanSquare(imaginary, windows)};
}

}  // namespace

BandFilter::BandFilter(const KernelPair& pair)
    : in_phase_(pair.in_phase.begin(), pair.in_phase.end()),
      quadrature_(pair.quadrature.begin(), pair.quadrature.end()) {
  const std::size_t reach = (std::max(in_phase_.size(), quadrature_.size()) + kStride - 1) / kStride * kStride;
  in_phase_.resize(reach);
  quadrature_.resize(reach);
}

float BandFilter::Power(const float* samples, const Windows& windows) const {
  return SlideOne(in_phase_.data(), quadrature_.data(), Reach(), samples, windows);
}

BandCross BandFilter::Cross(const float* first, const float* second, const Windows& windows) const {
  return SlideTwo(in_phase_.data(), quadrature_.data(), Reach(), first, second, windows);
}

}  // namespace qelora::analysis
