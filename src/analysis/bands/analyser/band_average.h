#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "analysis/common/averager.h"

namespace qelora::analysis {

/// An average of bands that may lack a value in some steps: each is averaged over the steps in which it had one.
class BandAverage {
 public:
  explicit BandAverage(std::size_t bands) : sums_(bands), weights_(bands), values_(bands) {}

  void Add(const AveragingStep& step, std::span<const float> powers);
  /// NaN for a band without any value, or whose values are long forgotten.
  const std::vector<float>& Values() const { return values_; }

 private:
  float weight_ = 0;  ///< Of all steps, as far as they are not forgotten.
  std::vector<float> sums_;
  std::vector<float> weights_;  ///< Of the steps in which each band had a value.
  std::vector<float> values_;
};

}  // namespace qelora::analysis
