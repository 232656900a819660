#pragma once

#include <array>
#include <span>

#include "dsp/iir/butterworth.h"

namespace qelora::dsp {

/// A running RMS: two second-order Butterworth low-passes at 1/T Hz, then the square root.
/// It is used as filter.h describes.
class CIirFiltrEnvelopeDouble {
 public:
  CIirFiltrEnvelopeDouble();

  bool SetSampleFreq(const double* rate_hz);

  /// A time that is not above zero leaves the detector ready but not enabled: its owner skips it.
  bool SetTimeConstant(double time_s);

  /// The nearest time constant that the present rate allows; infinite for a negative one.
  double ClampTimeConstant(double time_s) const;

  bool ReCreate();
  void Clear() { ready_ = false; }

  /// Turns the *squared* signal into its envelope. False unless ready and enabled.
  bool FilterInPlace(std::span<double> squares);

  /// See `Cascade::BeginAt`. Takes the square of the level, as `FilterInPlace` does.
  double BeginAt(double square);

  bool ready() const { return ready_; }
  bool enabled() const { return enabled_; }
  FilterType type() const { return FilterType::kEnvelope; }

 private:
  std::array<CIirFiltrInternalDouble, 2> sections_;
  bool ready_ = false;
  bool enabled_ = false;
};

}  // namespace qelora::dsp
