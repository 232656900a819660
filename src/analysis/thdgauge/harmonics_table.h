#pragma once

#include "analysis/thdgauge/report.h"
#include "frame/editable_table.h"

namespace qelora::thdgauge {

/// The fundamental, the first harmonics, a rule and the coefficient.
class HarmonicsTable : public frame::CListCtrlEx {
  Q_OBJECT

 public:
  HarmonicsTable();

  void Show(const Distortion& result, bool decibels);
  void Clear();

 private:
  void ShowRow(int row, const TableRow& texts);
};

}  // namespace qelora::thdgauge
