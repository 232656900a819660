#include "activex/glchart/model/curve_store.h"

#include <algorithm>
#include <new>
#include "activex/chart/load_values.h"

namespace qelora::glchart {

bool AreFineDates(std::span<const double> dates) {
  // Steps of one second come out a little shorter by rounding, or by the clock that gave the dates.
  constexpr double kLongestFineStep = 0.95 / 86400;
  std::size_t fine_steps = 0;
  for (std::size_t i = 1; i < dates.size(); ++i) {
    const double step = dates[i] - dates[i - 1];
    fine_steps += (step >= 0) & (step < kLongestFineStep);
  }
  return fine_steps > 0 && 2 * fine_steps >= dates.size();
}

bool CurveStore::Reset(int points, int curves, float fill) {
  try {
    std::vector<StoredCurve> fresh(curves, {std::vector<float>(points, fill), ++revision_});
    if (points != std::ssize(coordinates_)) {
      std::vector<float> coordinates(points, 1);
      chart::LoadValues<float>(coordinates_, coordinates);
      coordinates_ = std::move(coordinates);
      dates_ = std::vector<double>();
      dates_given_ = 0;
      has_fine_dates_ = false;
    }
    curves_ = std::move(fresh);
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

void CurveStore::LoadCurve(int curve, std::span<const float> values) {
  chart::LoadSamples(values, curves_[curve].values);
  curves_[curve].revision = ++revision_;
}

void CurveStore::LoadCoordinates(std::span<const float> coordinates) {
  chart::LoadValues<float>(coordinates, coordinates_);
}

void CurveStore::LoadDates(std::span<const double> dates) {
  dates_.resize(coordinates_.size());
  dates_given_ = chart::LoadValues<double>(dates, dates_);
  has_fine_dates_ = AreFineDates(std::span(dates_).first(dates_given_));
}

double CurveStore::DateRunFraction(int point) const {
  if (point >= std::ssize(dates_) || point >= static_cast<int>(dates_given_)) return -1;
  const double date = dates_[point];
  int first = point;
  int end = point + 1;
  while (first > 0 && dates_[first - 1] == date) --first;
  while (end < static_cast<int>(dates_given_) && dates_[end] == date) ++end;
  return end - first > 1 ? static_cast<double>(point - first) / (end - first) : -1;
}

}  // namespace qelora::glchart
