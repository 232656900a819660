#include "analysis/histview/statistics.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"

namespace qelora::histview {
namespace {

/// Takes the place of a variance of zero.
constexpr double kLeastVariance = 0.001;
constexpr double kNextToNothing = 1e-10;

double TotalOf(std::span<const std::uint32_t> counts) {
  return static_cast<double>(std::accumulate(counts.begin(), counts.end(), std::int64_t{0}));
}

/// `density` of the distance from the mean, for the columns within `reach` of it; the others are 0.
std::vector<float> LawAroundMean(int columns, double mean, double reach, auto density) {
  std::vector<float> curve(columns);
  const double centre = columns / 2 + mean;
  const int first = static_cast<int>(std::max(std::ceil(centre - reach), 0.0));
  const int last = static_cast<int>(std::min(std::floor(centre + reach), columns - 1.0));
  for (int column = first; column <= last; ++column) curve[column] = density(column - centre);
  Normalise(curve);
  return curve;
}

double ChiSquareShareBelow(double x, int degrees_of_freedom) {
  const double half = x / 2;
  const bool is_odd = degrees_of_freedom % 2;
  double share = is_odd ? std::erf(std::sqrt(half)) : 1 - std::exp(-half);
  // Two degrees more take a term off.
  double term = std::exp(-half) * (is_odd ? 2 * std::sqrt(half / std::numbers::pi) : half);
  for (int degrees = is_odd ? 1 : 2; degrees < degrees_of_freedom; degrees += 2) {
    share -= term;
    term *= x / (degrees + 2);
  }
  return share;
}

}  // namespace

Moments MomentsOf(std::span<const std::uint32_t> counts, std::optional<Columns> part) {
  const int columns = static_cast<int>(counts.size());
  const Columns range = part.value_or(Columns{0, columns - 1});
  const double total = std::max(TotalOf(part ? counts.subspan(range.first, range.Count()) : counts), 1.0);

  Moments moments;
  std::int64_t offsets = 0;
  for (int column = range.first; column < range.end; ++column) {
    offsets += std::int64_t{counts[column]} * (column - columns / 2);
  }
  moments.mean = static_cast<double>(offsets) / total;

  Columns filled = range;
  while (filled.Count() > 0 && counts[filled.first] == 0) ++filled.first;
  while (filled.Count() > 0 && counts[filled.end - 1] == 0) --filled.end;
  if (filled.Count() > 0) {
    moments.first = filled.first;
    moments.last = filled.end - 1;
  }

  double second = 0, third = 0, fourth = 0;
  for (int column = filled.first; column < filled.end; ++column) {
    const double distance = column - columns / 2 - moments.mean;
    const double square = counts[column] * distance * distance;
    second += square;
    third += square * distance;
    fourth += square * distance * distance;
  }
  moments.variance = second > 0 ? second / total : kLeastVariance;
  moments.deviation = std::sqrt(moments.variance);
  moments.asymmetry = third / total / (moments.variance * moments.deviation);
  moments.excess = fourth / total / (moments.variance * moments.variance) - 3;
  moments.peak_factor = (moments.last - moments.first) / 2 / moments.deviation;
  return moments;
}

double EntropyOf(std::span<const std::uint32_t> counts) {
  constexpr double kLeastShare = 1e-9;
  const double total = TotalOf(counts);
  const auto term = [&](double count) {
    const double share = std::max(count / total, kLeastShare);
    return -share * std::log(share);
  };

  // Where there are many columns, most hold one of a few small counts, and each of those needs only one logarithm.
  std::array<int, 256> columns_with_count = {};
  double entropy = 0;
  for (const std::uint32_t count : counts) {
    if (count < columns_with_count.size()) {
      ++columns_with_count[count];
    } else {
      entropy += term(count);
    }
  }
  for (int count = 0; const int columns : columns_with_count) entropy += columns * term(count++);
  return entropy;
}

double EntropyQuality(double entropy, const Moments& moments) {
  return std::exp(entropy) / std::sqrt(2 * std::numbers::pi * std::numbers::e * moments.variance);
}

double DeviationPerCent(std::span<const float> histogram, std::span<const float> curve) {
  double sum = 0;
  for (std::size_t i = 0; i < histogram.size(); ++i) {
    // Without a branch: in a fine histogram nobody can foresee which columns are empty.
    const float is_filled = histogram[i] != 0;
    sum += is_filled * std::abs(histogram[i] - curve[i]) / (histogram[i] + (1 - is_filled));
  }
  return 100 * sum / static_cast<double>(histogram.size());
}

void Normalise(std::span<float> curve) {
  const double sum = dsp::Sum(curve);
  if (sum > kNextToNothing) dsp::Scale(curve, static_cast<float>(1 / sum));
}

std::vector<float> NormalLaw(int columns, const Moments& moments) {
  // Further out the values would be denormal floats, which are slow to compute with.
  constexpr double kReachInDeviations = 12;
  const double height = 1 / std::sqrt(2 * std::numbers::pi * moments.variance);
  const double steepness = -0.5 / moments.variance;
  return LawAroundMean(columns, moments.mean, kReachInDeviations * moments.deviation, [&](double distance) {
    return static_cast<float>(height) * std::exp(static_cast<float>(steepness * distance * distance));
  });
}

std::vector<float> HarmonicLaw(int columns, const Moments& moments) {
  const double squared_amplitude = 2 * moments.variance;
  return LawAroundMean(columns, moments.mean, std::sqrt(squared_amplitude), [&](double distance) {
    const double rest = squared_amplitude - distance * distance;
    return rest > 0 ? std::numbers::inv_pi_v<float> / std::sqrt(static_cast<float>(rest)) : 0;
  });
}

std::vector<float> ChiSquareLaw(int columns, int degrees_of_freedom, double step) {
  std::vector<float> curve(columns);
  double below = 0;
  for (int column = columns / 2; column < columns && below < 1 - kNextToNothing; ++column) {
    const double end = ChiSquareShareBelow((column + 1 - columns / 2.0) * step, degrees_of_freedom);
    curve[column] = static_cast<float>(end - std::exchange(below, end));
  }
  Normalise(curve);
  return curve;
}

}  // namespace qelora::histview
