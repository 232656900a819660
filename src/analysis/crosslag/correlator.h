#pragma once

#include <complex>
#include <optional>
#include <span>
#include <vector>

#include "analysis/crosslag/peak_compensator.h"
#include "dsp/fft.h"
#include "dsp/window.h"

namespace qelora::crosslag {

struct CorrelationPlan {
  /// N, a power of two.
  int length = 0;
  double rate_hz = 1;
  /// An edge at 0 Hz or from half the rate on cuts nothing.
  double lower_edge_hz = 0;
  double upper_edge_hz = 0;
  bool compensates_peak = false;
  bool removes_lines = false;
  bool inverts = false;

  bool operator==(const CorrelationPlan&) const = default;
};

/// N/2 points each. Point i is the mean of first(t) × second(t + delay) at the delay of i - N/4 samples.
struct Correlation {
  std::vector<float> level;
  std::vector<float> envelope;
};

/// Averages estimates of the cross-correlation of two signals.
///
/// The middle half of the second block is weighted and slid along the whole of the first, so that every delay is
/// estimated from equally many samples.
class Correlator {
 public:
  explicit Correlator(const CorrelationPlan& plan);

  /// Two blocks of N samples that end at the same time.
  void Add(std::span<const float> first, std::span<const float> second);
  int Count() const { return count_; }
  /// The average since the last call; `Count` must not be 0.
  Correlation TakeAverage();
  /// Forgets the estimates so far.
  void Clear();

 private:
  using Bins = std::span<std::complex<float>>;

  /// The buffers of the stage that removes lines.
  struct LineFilter {
    explicit LineFilter(std::size_t length) : weighted_first(length), power(length / 2), median(length / 2) {}
    /// Zeroes the `bins` at which `judged` stands far above its neighbours.
    void Remove(Bins judged, Bins bins);

    dsp::RealFft weighted_first;
    std::vector<float> power;
    std::vector<float> median;
  };

  std::span<float> MiddleOf(dsp::RealFft& transform) const;
  /// The analytic correlation, unscaled and in the transform's order of lags.
  Bins Correlate(Bins first, Bins second);
  /// Where that holds a point of the result.
  std::size_t LagOf(std::size_t point) const { return (quarter_ - point) & (4 * quarter_ - 1); }
  void CompensatePeak(Bins first);

  CorrelationPlan plan_;
  std::size_t quarter_;
  dsp::Window window_;
  dsp::RealFft first_;
  dsp::RealFft second_;
  dsp::ComplexFft product_;
  std::optional<PeakCompensator> compensator_;
  std::optional<LineFilter> line_filter_;
  Correlation sum_;
  int count_ = 0;
};

}  // namespace qelora::crosslag
