#pragma once

#include <span>
#include <vector>

namespace qelora::crosslag {

/// The maximum and the mean of the finished averages over one calculation interval, after which both stay as they
/// are. To collect anew, make another.
class HeldCurves {
 public:
  explicit HeldCurves(double interval_s = 0) : interval_s_(interval_s) {}

  /// An average that stands for so many seconds. False when the interval was over already.
  bool Add(std::span<const float> level, double duration_s);

  // Both are empty before the first average.
  std::span<const float> Maximum() const { return maximum_; }
  std::vector<float> Mean() const;
  double ElapsedSeconds() const { return elapsed_s_; }

 private:
  double interval_s_;
  double elapsed_s_ = 0;
  int count_ = 0;
  std::vector<float> maximum_;
  std::vector<double> sum_;
};

}  // namespace qelora::crosslag
