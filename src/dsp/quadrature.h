#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "dsp/crossings.h"
#include "dsp/window.h"

namespace qelora::dsp {

enum class PhaseConvention {
  kLeadOfSine,   ///< φ of sin(ωk + φ)
  kLagOfCosine,  ///< φ of cos(ωk - φ)
};

/// One frequency's part in a stretch of samples: the means of their products with a cosine and a sine that begin at the
/// first sample.
struct Component {
  double cosine = 0;
  double sine = 0;

  double Amplitude() const;
  double Rms() const;
  /// Radians, from -π to π.
  double Phase(PhaseConvention convention = PhaseConvention::kLeadOfSine) const;
  /// Radians by which it comes after `reference`, from -π to π.
  double LagBehind(const Component& reference) const;
};

/// Picks one frequency out of a signal. Over whole periods it is blind to a constant and to the harmonics.
class QuadratureDetector {
 public:
  /// Prepares for stretches of up to `length` samples.
  void Tune(double cycles_per_sample, std::size_t length);
  /// Prepares for stretches of just `length` samples that need not hold whole periods, nor even one. A constant does
  /// not count here either, and the window keeps other frequencies away.
  void Tune(double cycles_per_sample, std::size_t length, WindowKind kind);
  /// Prepares for `cycles.Of(block)`.
  void Tune(const Cycles& cycles) { Tune(cycles.PerSample(), cycles.Length()); }

  /// Samples beyond the tuned length are ignored. No samples give zero.
  Component Detect(std::span<const float> samples) const;

 private:
  std::vector<float> cosine_;
  std::vector<float> sine_;
};

}  // namespace qelora::dsp
