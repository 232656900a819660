#pragma once

#include <complex>
#include <span>
#include <vector>

#include "dsp/fft.h"

namespace qelora::shaker {

/// The first power of two above a rate: the samples of a transform whose bins are a little under 1 Hz apart.
std::size_t FftSizeFor(double rate_hz);

/// The drive that gives a unit of response, by bin from 0 Hz to below half the rate.
struct InverseResponse {
  std::vector<float> magnitude = {};
  std::vector<float> phase = {};  ///< In radians, without the delay.
  double delay_s = 0;             ///< Of the response behind the drive.
};

/// Estimates the inverse response of shaker, fixture and sensor from records of a noise drive.
class ResponseEstimator {
 public:
  struct Parameters {
    double rate_hz;
    std::size_t record_length;
    /// So many bins of a record make one of the result.
    std::size_t decimation = 1;
    /// Outside this band the magnitude is all but 0.
    double low_hz = 0;
    double high_hz = 0;
    float scale = 1;
  };

  explicit ResponseEstimator(const Parameters& parameters);

  /// Adds a pair of records, and returns the estimate from all so far. It finds a delay of up to a quarter of a record
  /// either way.
  InverseResponse EstimateInverseResponse(std::span<const float> drive, std::span<const float> response);
  /// Whether the drive is in the response, however weak. Both are whole periods of a noise, and change no estimate.
  bool HasAnswer(std::span<const float> drive, std::span<const float> response);

 private:
  using Bins = std::vector<std::complex<float>>;

  /// Of the record less its mean, rotated to the left by `shift`.
  Bins Transform(std::span<const float> record, std::ptrdiff_t shift);
  /// The squared envelope of the cross-correlation by lag, the negative ones last.
  std::vector<double> Correlate(const Bins& drive, const Bins& response);
  std::ptrdiff_t FindDelay(const Bins& drive, const Bins& response);
  Bins Quotient() const;
  void SmoothAndDecimate(std::vector<float>& values) const;

  const Parameters parameters_;
  dsp::RealFft fft_;
  dsp::ComplexFft correlation_;
  Bins cross_;
  std::vector<float> power_;
};

}  // namespace qelora::shaker
