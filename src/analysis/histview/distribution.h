#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "analysis/histview/sliding_counts.h"
#include "analysis/histview/statistics.h"

namespace qelora::histview {

enum class YMode : std::int32_t { kCounts, kDensity, kProbability };

/// What the histogram is compared with, in the order in which they are shown.
enum Curve { kNormal, kHarmonic, kChiSquare, kReference, kCurveCount };
template <typename Value>
using PerCurve = std::array<Value, kCurveCount>;
inline constexpr PerCurve<const char*> kCurveNames = {"Гаусс", "Гармоническое", "Хи-квадрат", "Файл"};

/// Those that are not computed, because their curve is off or the histogram is empty, keep their last values.
struct Comparisons {
  PerCurve<double> deviations_per_cent = {};
  /// These two go with the normal law.
  double entropy = 0;
  double entropy_quality = 0;
};

/// The result of one pass. The histogram and the curves are in the chosen `YMode`.
struct Distribution {
  Axis axis;
  std::int64_t samples = 0;
  std::vector<float> histogram;
  /// Empty when it is off.
  PerCurve<std::vector<float>> curves;
  Moments moments;
  Comparisons comparisons;

  /// Mean, deviation, variance, asymmetry, excess, peak factor, scattering field and its centre, in the axis's units.
  std::array<double, 8> Figures() const;
};

struct Laws {
  bool normal = false;
  bool harmonic = false;
  bool chi_square = false;
  int degrees_of_freedom = 2;
};

/// Turns counts into a `Distribution`. A pass costs the same however many samples were counted.
class DistributionFitter {
 public:
  DistributionFitter(const Axis& axis, YMode mode, const Laws& laws, const Comparisons& last = {});

  /// Shares of the samples, column by column; cut, or filled with zeros, to the axis.
  void SetReference(std::vector<float> shares);

  /// The moments are those of `part` alone, when there is one.
  Distribution Fit(const SlidingCounts& counts, std::optional<Columns> part = {});

 private:
  /// From shares to the chosen mode.
  void Represent(std::vector<float>& curve, std::int64_t samples) const;
  void Compare(const Distribution& result, std::span<const std::uint32_t> counts);

  const int columns_;
  const YMode mode_;
  const Laws laws_;
  std::vector<float> chi_square_;
  std::vector<float> reference_;
  Comparisons comparisons_;
};

}  // namespace qelora::histview
