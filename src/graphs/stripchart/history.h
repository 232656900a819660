#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qelora::stripchart {

/// The values of all rows at one moment.
struct Point {
  double date = 0;  ///< An OLE date.
  std::vector<float> values;
};

/// The newest points of all rows, as rings. A position counts from the oldest; places before the first
/// point are gaps.
class History {
 public:
  /// A new length clears all, and dates the empty places back from `now` in steps of `step_days`. Otherwise the rows
  /// that stay keep their points. True when any row is new or was cleared.
  bool Shape(int rows, int length, double now, double step_days);
  /// Zeroes all values.
  void Clear();

  /// It has a value for every row.
  void Append(const Point& point);
  /// Overwrites the places before the `kept` newest with points that may have fewer rows, as far as they fit.
  void PutInFront(std::span<const Point> points, std::int64_t kept);

  int RowCount() const { return static_cast<int>(rows_.size()); }
  int Length() const { return static_cast<int>(dates_.size()); }
  /// How many of the newest places hold appended points.
  int Filled() const { return filled_; }

  float Value(int row, int position) const { return rows_[row][PlaceOf(position)]; }
  double Date(int position) const { return dates_[PlaceOf(position)]; }
  /// Oldest first.
  void CopyRow(int row, std::vector<float>& values) const;
  void CopyDates(std::vector<double>& dates) const;

 private:
  int PlaceOf(int position) const { return (oldest_ + position) % Length(); }

  std::vector<std::vector<float>> rows_;
  std::vector<double> dates_;
  int oldest_ = 0;
  int filled_ = 0;
};

}  // namespace qelora::stripchart
