#pragma once

#include <QAbstractScrollArea>
#include <QHash>
#include <QIcon>
#include <vector>

#include "server/dataport/dataport.h"
#include "sync/clockview/time_tree.h"

namespace qelora::clockview {

/// Three rows about the server, and below them the tree with its times.
class CMyScrollView : public QAbstractScrollArea {
  Q_OBJECT

 public:
  static constexpr int kRowHeight = 20;
  static constexpr int kHeaderRows = 3;

  explicit CMyScrollView(dataport::CDataportCtrl& port);

  /// Builds the tree anew from the server's list.
  void Gather();
  /// Reads the times, unless they are held.
  void ReadTimes();
  /// Whether the left button holds the table still.
  bool IsHeld() const { return held_; }

  const std::vector<Row>& Rows() const { return rows_; }
  int RowCount() const { return kHeaderRows + static_cast<int>(rows_.size()); }

 signals:
  /// There may be more or fewer rows than before.
  void RowsChanged();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;

 private:
  // Places in the whole table, however far it is scrolled; `index` counts `rows_`.
  QRect BoxOf(int index) const;
  QRect LineOf(int index) const;
  /// The node whose box or line lies under the mouse, or null.
  Node* NodeAt(const QMouseEvent& event, QRect (CMyScrollView::*place_of)(int) const) const;

  void PaintHeader(QPainter& painter) const;
  void PaintBox(QPainter& painter, int index) const;
  void PaintLine(QPainter& painter, int index);
  const QIcon& IconOf(const Node& node);

  void ListRows();
  void FitScrollBar();
  void ShowFacts(int channel, QPoint position);

  dataport::CDataportCtrl& port_;
  TimeTree tree_;
  std::vector<Row> rows_;
  QHash<const Node*, QIcon> icons_;
  QString start_time_;
  int channel_count_ = 0;
  double working_time_s_ = 0;
  bool held_ = false;
};

}  // namespace qelora::clockview
