#pragma once

#include <span>
#include <vector>

#include "frame/editable_table.h"
#include "measurements/straingauge/calibration.h"

namespace qelora::straingauge {

/// The calibration points as the user edits them. The menu of an open cell enters the meter's present reading.
class PointList : public frame::CListCtrlEx {
 public:
  enum Column { kValue, kReading };
  static constexpr int kFewestRows = 2;

  /// `live_reading` must outlive the list.
  explicit PointList(const double& live_reading);

  void SetUnit(const QString& unit);
  void SetPoints(std::span<const CalibrationPoint> points);
  /// One for each row. A cell without a number repeats the one above it, or is 0.
  std::vector<CalibrationPoint> Points() const;

 protected:
  bool edit(const QModelIndex& cell, EditTrigger trigger, QEvent* event) override;

 private:
  const double* live_reading_;
};

}  // namespace qelora::straingauge
