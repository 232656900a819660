#pragma once

#include <complex>
#include <cstddef>
#include <memory>
#include <span>

#include "dsp/aligned_vector.h"

struct fftwf_plan_s;

// Fourier transforms of any length above zero. The forward transform is the unscaled sum of
// x[n] exp(-2 pi i n k / N); the inverse divides by N.
//
// A transform owns its two buffers, which start as zeros: fill one, transform, read the other.
// Objects may be made and destroyed in any thread, within milliseconds; each is used by one thread
// at a time.

namespace qelora::dsp {

struct FftPlanDeleter {
  void operator()(fftwf_plan_s* plan) const;
};
using FftPlan = std::unique_ptr<fftwf_plan_s, FftPlanDeleter>;

/// Between N real samples and the N/2 + 1 bins from 0 Hz to the Nyquist frequency.
class RealFft {
 public:
  explicit RealFft(std::size_t length);

  std::size_t Length() const { return samples_.size(); }
  std::span<float> Samples() { return samples_; }
  std::span<std::complex<float>> Bins() { return bins_; }

  /// Transforms Samples(), which stay as they are, and returns Bins().
  std::span<std::complex<float>> Forward();

  /// Transforms Bins(), which are lost, and returns Samples().
  std::span<float> Inverse();

 private:
  AlignedVector<float> samples_;
  AlignedVector<std::complex<float>> bins_;
  FftPlan forward_;
  FftPlan inverse_;  ///< Made on first use: most owners never need it.
};

/// Between N complex samples and N bins.
class ComplexFft {
 public:
  explicit ComplexFft(std::size_t length);

  std::size_t Length() const { return samples_.size(); }
  std::span<std::complex<float>> Samples() { return samples_; }
  std::span<std::complex<float>> Bins() { return bins_; }

  /// Transforms Samples(), which stay as they are, and returns Bins().
  std::span<std::complex<float>> Forward();

  /// Transforms Bins(), which stay as they are, and returns Samples().
  std::span<std::complex<float>> Inverse();

 private:
  AlignedVector<std::complex<float>> samples_;
  AlignedVector<std::complex<float>> bins_;
  FftPlan forward_;
  FftPlan inverse_;  ///< Made on first use.
};

}  // namespace qelora::dsp
