#pragma once

#include <complex>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "analysis/tfspectrum/geometry.h"

namespace qelora::tfspectrum {

/// Turns a band of a real signal into complex baseband samples. A tone above the centre comes out at a negative
/// frequency; one of peak 1 at the centre has the modulus 1.
class Heterodyne {
 public:
  explicit Heterodyne(const Geometry& geometry);

  /// Each baseband sample reaches back so many input samples before its own period. After them, sample k ends at the
  /// input sample nearest to k periods.
  int LeadLength() const { return lead_; }

  /// Takes input that follows the last.
  void Feed(std::span<const float> samples);
  /// Empty until the input for it has come.
  std::optional<std::complex<float>> Next();
  void Reset();

 private:
  /// In input samples since the start.
  std::int64_t NextEnd() const;

  const double inputs_per_sample_;
  const double cycles_per_input_;
  /// The window times the carrier.
  std::vector<float> cosine_;
  std::vector<float> sine_;
  int lead_;
  double gain_;

  std::vector<float> input_;
  std::int64_t input_start_ = 0;
  std::int64_t made_ = 0;
};

}  // namespace qelora::tfspectrum
