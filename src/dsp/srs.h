#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace qelora::dsp {

/// The shock response spectrum of an acceleration record: for each natural frequency of a grid, the peak absolute
/// acceleration of a damped mass on a spring whose base moves as the record says, and then rests until the mass has
/// swung out. Take a sensor's offset off first.
class Srs {
 public:
  /// Both ends of an octave count, so that 191 frequencies belong to each.
  static constexpr int kPointsPerOctave = 192;

  /// Which extreme of a response is kept. The spectrum holds its magnitude.
  enum class Peak { kNegative = -1, kLargest = 0, kPositive = 1 };

  /// With no frequencies.
  explicit Srs(double rate_hz = 1) : rate_hz_(rate_hz) {}
  Srs(double rate_hz, double lowest_hz, double highest_hz, double damping, int points_per_octave = kPointsPerOctave);

  /// Lays out whole octaves from `lowest_hz` until `highest_hz` is reached or passed, and zeroes the spectrum. There
  /// are none unless 0 < lowest_hz < highest_hz. `damping` is a fraction of the critical one, below 1.
  void SetFrequencies(double lowest_hz, double highest_hz, double damping, int points_per_octave = kPointsPerOctave);

  /// Fills the spectrum, in the record's unit, and allocates nothing. False, with a spectrum of zeros, for a record
  /// that is empty or has a sample that is not finite.
  bool Compute(std::span<const double> record, Peak peak = Peak::kLargest);

  /// The response of one oscillator to each sample of `record`.
  std::vector<double> filter(std::span<const double> record, double natural_hz, double damping) const;

  /// How many points, from the lowest on, are fit to be shown and saved.
  std::size_t UsableCount() const;

  double rate_hz() const { return rate_hz_; }
  /// The natural frequencies in Hz, ascending.
  const std::vector<double>& frequencies() const { return frequencies_; }
  const std::vector<double>& spectrum() const { return spectrum_; }

 private:
  double rate_hz_;
  double damping_ = 0;
  std::vector<double> frequencies_;
  std::vector<double> spectrum_;
};

}  // namespace qelora::dsp
