#pragma once

#include <QString>
#include <cstdint>
#include <span>
#include <vector>

#include "graphs/stripchart/quantity.h"
#include "server/dataport/channel_ref.h"

namespace qelora::stripchart {

/// The values of all rows at one moment.
struct Point {
  double date = 0;  ///< An OLE date.
  std::vector<float> values;
};

/// What a row's points are known by, wherever the row stands.
struct RowKey {
  dataport::ChannelRef channel = {};
  Kind kind = Kind::kRms;
  double reference_hz = 0;  ///< Of a phase.
  QString played = {};      ///< The record's channel, which is known by its place alone.
  QString unit = {};

  bool operator==(const RowKey&) const = default;
};

/// The newest points of all rows, as rings. A position counts from the oldest; places before the first
/// point are gaps.
class History {
 public:
  /// A new length or step clears all, and dates the empty places back from `now` in steps of `step_days`. Otherwise
  /// each row keeps its points. True when any row is new or was cleared.
  bool Shape(const std::vector<RowKey>& rows, int length, double now, double step_days);
  /// Makes every value a gap.
  void Clear();

  /// It has a value for every row.
  void Append(const Point& point);
  /// Puts points from before the appended ones where their dates say, which are whole seconds. They come oldest first,
  /// and may have fewer rows.
  void PutBefore(std::span<const Point> points);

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

  std::vector<RowKey> keys_;
  std::vector<std::vector<float>> rows_;
  double step_days_ = 0;
  std::vector<double> dates_;
  int oldest_ = 0;
  int filled_ = 0;
};

}  // namespace qelora::stripchart
