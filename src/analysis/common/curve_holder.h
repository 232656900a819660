#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <vector>

namespace qelora::analysis {

inline constexpr double kShortestIntervalSeconds = 10;
inline constexpr double kLongestIntervalSeconds = 100'000;

/// Which curves are collected over the spectra, and for how long.
struct HoldPlan {
  bool maximum = false;
  bool minimum = false;
  bool average = false;
  double interval_s = 0;

  bool Any() const { return maximum || minimum || average; }
  bool operator==(const HoldPlan&) const = default;
};

/// The collected curves, as levels. One that is switched off is empty.
struct HeldCurves {
  std::vector<float> maximum;
  std::vector<float> minimum;
  std::vector<float> average;
  double elapsed_s = 0;
};

/// Collects the maximum, minimum and average of the spectra's powers for one interval, and then keeps them, whatever
/// scale they are shown on. To collect all anew, make another.
class CurveHolder {
 public:
  /// What the extremes show before the first spectrum. The average shows zero.
  static constexpr float kNoMaximum = -1000;
  static constexpr float kNoMinimum = 1'000'000;

  /// Turns powers into levels in their place.
  using Scale = std::function<void(std::span<float>)>;

  CurveHolder() = default;
  CurveHolder(const HoldPlan& plan, std::size_t points) : plan_(plan), points_(points), collecting_(plan.Any()) {}

  /// Curves that stay on go on. One that is switched on starts blank, and begins an interval unless one is under way.
  void Replan(const HoldPlan& plan);

  /// For every block, before its spectrum is added.
  void CountBlock(double step_s);
  void AddToAverage(std::span<const float> power);
  /// The first call at or after the end of the interval is the last that counts, for the average too. Points that are
  /// NaN are passed over; one without any value is NaN in the curves.
  void HoldExtremes(std::span<const float> power);

  HeldCurves Curves(const Scale& of_extremes, const Scale& of_average) const;

 private:
  HoldPlan plan_;
  std::size_t points_ = 0;
  bool collecting_ = false;
  bool interval_over_ = false;
  double elapsed_s_ = 0;
  // Empty until a spectrum comes.
  std::vector<float> maximum_;
  std::vector<float> minimum_;
  std::vector<double> sum_;
  std::vector<int> summed_;
};

}  // namespace qelora::analysis
