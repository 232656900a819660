#pragma once

#include <QScrollBar>
#include <QWidget>
#include <optional>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "viewer/recbrowse/data/result_data.h"

namespace qelora::recbrowse {

/// The columns as curves. The chart holds at most 500,000 rows at a time, and the scroll bar moves over them all.
/// Rows here are those of the table, not of the chart.
class GraphPage : public QWidget {
  Q_OBJECT

 public:
  /// The table outlives the page.
  explicit GraphPage(const ResultData& data);

  /// Loads the curves anew, and shows as much of them as the file or a refinement asks for.
  void RebuildGraph();
  /// Takes only the names and the units anew.
  void LabelCurves();

  bool HasCurves() const { return count_ > 0; }
  RowRange VisibleRows() const;
  int CursorRow() const;
  /// Scrolls there if need be. A row that the graph lacks is ignored.
  void SetCursorRow(int row);

  QWidget& Chart() const { return *chart_; }

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  std::vector<const Column*> Curves() const;
  void ApplyGraphSettings();
  void LoadRows(int first);
  void ShowRows(RowRange rows);
  void UpdateScrollBar();

  const ResultData& data_;
  glchart::CGlchartCtrl* chart_ = new glchart::CGlchartCtrl;
  QScrollBar* scroll_bar_ = new QScrollBar(Qt::Horizontal);
  int count_ = 0;
  RowRange loaded_;
  std::optional<Ramp> uniform_x_;
};

}  // namespace qelora::recbrowse
