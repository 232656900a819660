#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// Figures of a histogram and the laws that are fitted to it, all in columns from the middle of the axis.
namespace qelora::histview {

/// From `first` up to, but not including, `end`.
struct Columns {
  int first = 0;
  int end = 0;

  int Count() const { return end - first; }
};

struct Moments {
  double mean = 0;
  double variance = 0;
  double deviation = 0;
  double asymmetry = 0;
  double excess = 0;
  double peak_factor = 0;
  /// The first and the last column that is not empty; -1 when all are.
  int first = -1;
  int last = -1;
};

/// Of `part` alone, or else of all columns but the last, which only counts in the total.
Moments MomentsOf(std::span<const std::uint32_t> counts, std::optional<Columns> part);

/// In nats. An empty column adds next to nothing.
double EntropyOf(std::span<const std::uint32_t> counts);
/// 1 for a normal distribution, and less for any other.
double EntropyQuality(double entropy, const Moments& moments);

/// The mean of |histogram - curve| / histogram in per cent; columns in which the histogram is 0 count as equal.
double DeviationPerCent(std::span<const float> histogram, std::span<const float> curve);

/// Makes the sum 1, unless it is next to nothing.
void Normalise(std::span<float> curve);

// Each law has one value for each column, and is normalised.

std::vector<float> NormalLaw(int columns, const Moments& moments);
/// The values of a sine that has this mean and deviation.
std::vector<float> HarmonicLaw(int columns, const Moments& moments);
/// It begins in the middle of the axis, and one column is `step` of its argument.
std::vector<float> ChiSquareLaw(int columns, int degrees_of_freedom, double step);

}  // namespace qelora::histview
