#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "analysis/eventtrigger/shift_buffer.h"

namespace qelora::eventtrigger {

/// Lengths are in samples.
struct DetectorPlan {
  int components = 1;
  int history = 0;
  /// The most that come at once.
  int block = 0;
  int short_window = 0;
  int long_window = 0;
  float threshold = 0;
};

/// Where an event starts or ends, in samples of the stream.
struct EventEdge {
  std::int64_t start = 0;
  /// Empty at the start.
  std::optional<std::int64_t> end = {};
};

/// Finds events by the ratio of the short-term to the long-term average of the absolute signal.
///
/// The short window ends at the newest sample, and the long one at the short one's first. The detection function D is
/// the sum of the components' ratios, less one for each but the first. An event starts when D exceeds the threshold,
/// and ends when the sum of ln(0.8 D) since then turns negative.
class CDetectorShiftEventtrigger {
 public:
  explicit CDetectorShiftEventtrigger(const DetectorPlan& plan);

  /// Forgets all samples and a running event, and warms up again. The next sample has that number.
  void Reset(std::int64_t next_sample);
  /// Takes the next `count` samples of each component.
  std::vector<EventEdge> ProcessBlock(std::span<const std::vector<float>> components, int count);
  /// Ends the running event, if there is one, at the newest sample.
  std::optional<EventEdge> Interrupt();

  const DetectorPlan& plan() const { return plan_; }
  /// The first sample since `Reset`, and the one after the newest.
  std::int64_t first() const { return first_; }
  std::int64_t end() const { return end_; }
  /// The first sample of the history; those before `first` read as zeros.
  std::int64_t oldest() const { return end_ - plan_.history; }
  /// For how many more samples D is 1 whatever the signal.
  int WarmUpLeft() const;

  /// Samples `from` to before `to`, which lie in the history.
  std::span<const float> Samples(int component, std::int64_t from, std::int64_t to) const;
  /// D as it was when each of them was the newest.
  std::span<const float> Detection(std::int64_t from, std::int64_t to) const;

 private:
  void AddRatios(const CShiftBuffer& samples, std::span<float> detection);
  std::optional<EventEdge> Judge(float detection, std::int64_t sample);

  DetectorPlan plan_;
  std::vector<CShiftBuffer> samples_;
  CShiftBuffer detection_;
  std::vector<double> short_sums_;
  std::vector<double> long_sums_;
  std::int64_t first_ = 0;
  std::int64_t end_ = 0;
  std::optional<std::int64_t> event_start_;
  double log_sum_ = 0;
};

}  // namespace qelora::eventtrigger
