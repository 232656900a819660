#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qelora::glchart {

/// Whether most dates follow each other within a second, so that their texts need its parts.
bool AreFineDates(std::span<const double> dates);

/// The values of the curves, and the explicit X and the date of every point. A missing value is NaN.
/// The loaders take a non-empty span and repeat its last value into the remainder.
class CurveStore {
 public:
  /// Gives every point of every curve the value `fill`. Coordinates are kept as far as they reach.
  /// False, and nothing is changed, when there is not enough memory.
  [[nodiscard]] bool Reset(int points, int curves, float fill);

  void LoadCurve(int curve, std::span<const float> values);
  void LoadCoordinates(std::span<const float> coordinates);
  void LoadDates(std::span<const double> dates);

  std::span<const float> Curve(int curve) const { return curves_[curve].values; }
  /// A number that is new whenever the curve's values are.
  std::uint64_t Revision(int curve) const { return curves_[curve].revision; }
  std::span<const float> Coordinates() const { return coordinates_; }
  double Date(int point) const { return dates_.empty() ? 0 : dates_[point]; }

  bool HasFineDates() const { return has_fine_dates_; }

  /// How far into the run of points with its date a point lies, from 0 to below 1; -1 when its neighbours have others.
  /// The same date may come again: an hour repeats after summer time.
  double DateRunFraction(int point) const;

 private:
  struct StoredCurve {
    std::vector<float> values;
    std::uint64_t revision;
  };

  std::vector<StoredCurve> curves_;
  std::vector<float> coordinates_;
  std::vector<double> dates_;  ///< Empty until loaded: few charts have any.
  std::size_t dates_given_ = 0;
  bool has_fine_dates_ = false;
  std::uint64_t revision_ = 0;
};

}  // namespace qelora::glchart
