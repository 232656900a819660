#pragma once

#include <QWidget>
#include <array>
#include <map>

#include "viewer/recbrowse/data/column_statistics.h"
#include "viewer/recbrowse/data/result_data.h"
#include "viewer/recbrowse/view/cell_grid.h"

namespace qelora::recbrowse {

/// Six figures of every column: over all of it, and over the rows that the graph shows.
class StatisticsPage : public QWidget {
  Q_OBJECT

 public:
  StatisticsPage();

  void Compute(const ResultData& data, RowRange visible);

 signals:
  void RefreshRequested();

 private:
  QString Text(Cell cell) const;
  void Copy() const;

  std::map<int, std::array<ColumnStatistics, 2>> figures_;  ///< By the column's number.
  CellGrid* grid_;
};

}  // namespace qelora::recbrowse
