#pragma once

#include <QAbstractScrollArea>
#include <QLineEdit>
#include <QTimer>
#include <functional>
#include <optional>

#include "activex/common/wheel.h"
#include "viewer/recbrowse/data/cell_exchange.h"

namespace qelora::recbrowse {

/// A grid that holds nothing: it asks for the texts of the cells in view as it paints them, so the number of rows costs
/// nothing. It shows empty cells past the last row and column.
///
/// Rows of headings have the numbers below 0, and the column of labels the number -1. They do not scroll, and a click
/// on one selects a whole column or row.
class CellGrid : public QAbstractScrollArea {
  Q_OBJECT

 public:
  static constexpr int kLabelColumn = -1;

  struct Source {
    int heading_rows = 0;
    std::function<QString(Cell)> text;
    /// Of any column and of the labels, in digits. Without it there is one column as wide as the grid, and no labels.
    std::function<int(int column)> width = {};
    std::function<bool(Cell)> is_editable = [](Cell) { return false; };
  };

  explicit CellGrid(Source source, QWidget* parent = nullptr);

  /// How far it scrolls. Also paints it anew.
  void SetExtent(int rows, int columns);
  int RowHeight() const { return fontMetrics().height() + 3; }

  QString Text(Cell cell) const { return source_.text(cell); }
  /// In the viewport.
  QRect CellRect(Cell cell) const;

  /// Where the selection was begun.
  Cell Current() const { return current_; }
  CellBlock Selection() const;
  void Select(Cell from, Cell to);
  /// A selection that the user has not made. The current cell only moves to its row, and the menu does not act on it,
  /// but on the cell that it is opened on.
  void Mark(CellBlock block);

  /// The cell on which the menu was opened.
  Cell MenuCell() const { return menu_cell_; }

  /// Stores what is being typed into a cell, and closes the editor.
  void CommitEdit();

 signals:
  void CurrentChanged();
  /// Only for a text that was changed.
  void Edited(qelora::recbrowse::Cell cell, const QString& text);
  void MenuRequested(QPoint global_position);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void scrollContentsBy(int dx, int dy) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  int ColumnWidth(int column) const;
  /// The rows of data that are wholly in view.
  int WholeRows() const;
  Cell FirstInView() const;
  Cell CellAt(QPoint position) const;
  void PaintCell(QPainter& painter, Cell cell, const QRect& rect) const;
  void SelectFromPress(Cell to);
  void ScrollWithDrag();
  void Reveal(Cell cell);

  Source source_;
  Cell extent_;
  Cell current_;
  Cell selection_end_;
  std::optional<CellBlock> marked_;
  Cell pressed_;
  Cell menu_cell_;
  QPoint drag_position_;
  QTimer drag_timer_;
  activex::WheelNotches wheel_;
  QLineEdit* editor_;
  std::optional<Cell> edited_;
  QString unedited_text_;
};

}  // namespace qelora::recbrowse
