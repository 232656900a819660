#include "viewer/recbrowse/view/cell_grid.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <utility>

namespace qelora::recbrowse {
namespace {

constexpr int kCellMargin = 3;
constexpr int kLongestTypedText = 99;
constexpr std::chrono::milliseconds kDragTick(100);

}  // namespace

CellGrid::CellGrid(Source source, QWidget* parent)
    : QAbstractScrollArea(parent), source_(std::move(source)), editor_(new QLineEdit(viewport())) {
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
  setHorizontalScrollBarPolicy(source_.width ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAlwaysOff);
  verticalScrollBar()->setPageStep(1);
  horizontalScrollBar()->setPageStep(1);
  editor_->setObjectName("cell_editor");
  editor_->setFrame(false);
  editor_->hide();
  editor_->installEventFilter(this);
  drag_timer_.callOnTimeout(this, &CellGrid::ScrollWithDrag);
}

void CellGrid::SetExtent(int rows, int columns) {
  extent_ = {rows, columns};
  verticalScrollBar()->setRange(0, rows);
  horizontalScrollBar()->setRange(0, columns);
  viewport()->update();
}

int CellGrid::ColumnWidth(int column) const {
  if (!source_.width) return column == kLabelColumn ? 0 : std::max(viewport()->width(), 1);
  return source_.width(column) * fontMetrics().horizontalAdvance('0') + 2 * kCellMargin;
}

int CellGrid::WholeRows() const {
  return std::max(viewport()->height() / RowHeight() - source_.heading_rows, 1);
}

Cell CellGrid::FirstInView() const {
  return {verticalScrollBar()->value(), horizontalScrollBar()->value()};
}

QRect CellGrid::CellRect(Cell cell) const {
  const Cell first = FirstInView();
  int left = cell.column == kLabelColumn ? 0 : ColumnWidth(kLabelColumn);
  for (int column = first.column; column < cell.column; ++column) left += ColumnWidth(column);
  const int line = source_.heading_rows + cell.row - (cell.row < 0 ? 0 : first.row);
  return {left, line * RowHeight(), ColumnWidth(cell.column), RowHeight()};
}

Cell CellGrid::CellAt(QPoint position) const {
  const Cell first = FirstInView();
  const int line = std::max(position.y(), 0) / RowHeight() - source_.heading_rows;
  Cell cell{line < 0 ? line : first.row + line, kLabelColumn};
  for (int right = ColumnWidth(kLabelColumn); right <= position.x(); right += ColumnWidth(cell.column)) {
    cell.column = std::max(cell.column + 1, first.column);
  }
  return cell;
}

CellBlock CellGrid::Selection() const {
  if (marked_) return *marked_;
  const auto [first_row, last_row] = std::minmax(current_.row, selection_end_.row);
  const auto [first_column, last_column] = std::minmax(current_.column, selection_end_.column);
  return {{first_row, first_column}, {last_row, last_column}};
}

void CellGrid::Select(Cell from, Cell to) {
  selection_end_ = to;
  marked_.reset();
  viewport()->update();
  if (std::exchange(current_, from) != from) emit CurrentChanged();
}

void CellGrid::Mark(CellBlock block) {
  marked_ = block;
  pressed_ = block.first;
  current_.row = block.first.row;
  selection_end_ = current_;
  viewport()->update();
}

void CellGrid::CommitEdit() {
  const std::optional<Cell> cell = std::exchange(edited_, std::nullopt);
  if (!cell) return;
  if (editor_->hasFocus()) setFocus();
  editor_->hide();
  if (editor_->text() != unedited_text_) emit Edited(*cell, editor_->text());
}

void CellGrid::PaintCell(QPainter& painter, Cell cell, const QRect& rect) const {
  const bool is_fixed = cell.row == -source_.heading_rows && cell.row < 0;
  const bool is_label = cell.column == kLabelColumn;
  const bool is_selected = source_.width && Selection().Holds(cell);
  const QPalette::ColorRole face = is_fixed || is_label ? QPalette::Window
                                   : cell.row < 0       ? QPalette::AlternateBase
                                   : is_selected        ? QPalette::Highlight
                                                        : QPalette::Base;
  painter.fillRect(rect, palette().color(QPalette::Mid));
  painter.fillRect(rect.adjusted(0, 0, -1, -1), palette().color(face));
  painter.setPen(palette().color(is_selected ? QPalette::HighlightedText : QPalette::Text));
  const QRect room = rect.adjusted(kCellMargin, 0, -kCellMargin, -1);
  const Qt::Alignment side = cell.row < 0                 ? Qt::AlignHCenter
                             : is_label || !source_.width ? Qt::AlignLeft
                                                          : Qt::AlignRight;
  painter.drawText(room, side | Qt::AlignVCenter,
                   fontMetrics().elidedText(Text(cell).replace('\t', "    "), Qt::ElideRight, room.width()));
}

void CellGrid::paintEvent(QPaintEvent*) {
  QPainter painter(viewport());
  for (int left = 0; left < viewport()->width();) {
    const int width = ColumnWidth(CellAt({left, 0}).column);
    for (int top = 0; top < viewport()->height(); top += RowHeight()) {
      PaintCell(painter, CellAt({left, top}), {left, top, width, RowHeight()});
    }
    left += width;
  }
}

void CellGrid::resizeEvent(QResizeEvent*) {
  CommitEdit();
}

void CellGrid::scrollContentsBy(int, int) {
  CommitEdit();
  viewport()->update();
}

void CellGrid::SelectFromPress(Cell to) {
  const Cell first = FirstInView();
  Cell from = pressed_;
  to = {std::max(to.row, first.row), std::max(to.column, first.column)};
  if (from.row < 0) {
    from.row = 0;
    to.row = std::max(extent_.row - 1, to.row);
  }
  if (from.column == kLabelColumn) {
    from.column = 0;
    to.column = std::max(extent_.column - 1, 0);
  }
  Select(from, to);
}

void CellGrid::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  CommitEdit();
  const Cell cell = CellAt(event->pos());
  if (!(event->modifiers() & Qt::ShiftModifier)) pressed_ = cell;
  SelectFromPress(cell);
}

void CellGrid::mouseMoveEvent(QMouseEvent* event) {
  if (!(event->buttons() & Qt::LeftButton) || edited_) return;
  drag_position_ = event->pos();
  SelectFromPress(CellAt(
      {std::min(drag_position_.x(), viewport()->width() - 1), std::min(drag_position_.y(), viewport()->height() - 1)}));
  if (pressed_.row >= 0 && !drag_timer_.isActive()) drag_timer_.start(kDragTick);
}

void CellGrid::mouseReleaseEvent(QMouseEvent*) {
  drag_timer_.stop();
}

/// The further the pointer is beyond the rows, the faster they go.
void CellGrid::ScrollWithDrag() {
  constexpr int kMostRowsPerTick = 10;
  const int line = drag_position_.y() / RowHeight() - source_.heading_rows;
  const int beyond = line < 0 ? line : std::max(line - WholeRows() + 2, 0);
  if (beyond == 0) return;
  QScrollBar& rows = *verticalScrollBar();
  rows.setValue(rows.value() + std::clamp(beyond * std::abs(beyond), -kMostRowsPerTick, kMostRowsPerTick));
  SelectFromPress({rows.value() + std::clamp(line, 0, WholeRows()), selection_end_.column});
}

void CellGrid::mouseDoubleClickEvent(QMouseEvent* event) {
  const Cell cell = CellAt(event->pos());
  if (event->button() != Qt::LeftButton || cell.column == kLabelColumn || !source_.is_editable(cell)) return;
  unedited_text_ = Text(cell);
  editor_->setMaxLength(std::max(kLongestTypedText, static_cast<int>(unedited_text_.size())));
  editor_->setText(unedited_text_);
  editor_->selectAll();
  editor_->setGeometry(CellRect(cell).adjusted(0, 0, -1, -1) & viewport()->rect());
  editor_->show();
  editor_->setFocus();
  edited_ = cell;
}

void CellGrid::contextMenuEvent(QContextMenuEvent* event) {
  const bool by_mouse = event->reason() == QContextMenuEvent::Mouse;
  menu_cell_ = by_mouse ? CellAt(event->pos()) : current_;
  // A heading or a label stands for all of its cells.
  CellBlock meant{menu_cell_, menu_cell_};
  if (menu_cell_.row < 0) meant = {{0, menu_cell_.column}, {std::max(extent_.row - 1, 0), menu_cell_.column}};
  if (menu_cell_.column == kLabelColumn) {
    meant.first.column = 0;
    meant.last.column = std::max(extent_.column - 1, 0);
  }
  const CellBlock selection = Selection();
  if (marked_ || (by_mouse && (!selection.Holds(meant.first) || !selection.Holds(meant.last)))) {
    pressed_ = menu_cell_;
    Select(meant.first, meant.last);
  }
  emit MenuRequested(event->globalPos());
}

void CellGrid::wheelEvent(QWheelEvent* event) {
  verticalScrollBar()->setValue(verticalScrollBar()->value() - wheel_.Take(*event));
}

void CellGrid::Reveal(Cell cell) {
  QScrollBar& columns = *horizontalScrollBar();
  verticalScrollBar()->setValue(std::clamp(FirstInView().row, cell.row - WholeRows() + 1, cell.row));
  columns.setValue(std::min(columns.value(), cell.column));
  while (CellRect(cell).right() >= viewport()->width() && columns.value() < std::min(cell.column, columns.maximum())) {
    columns.setValue(columns.value() + 1);
  }
}

void CellGrid::keyPressEvent(QKeyEvent* event) {
  const auto along = [key = event->key()](Qt::Key back, Qt::Key on) { return (key == on) - (key == back); };
  const int down = along(Qt::Key_Up, Qt::Key_Down) + along(Qt::Key_PageUp, Qt::Key_PageDown) * WholeRows();
  const int right = source_.width ? along(Qt::Key_Left, Qt::Key_Right) : 0;
  if (down == 0 && right == 0) return event->ignore();
  const bool extends = event->modifiers() & Qt::ShiftModifier;
  const Cell from = extends ? selection_end_ : current_;
  const Cell to{std::clamp(from.row + down, 0, extent_.row), std::clamp(from.column + right, 0, extent_.column)};
  if (!extends) pressed_ = to;
  Select(extends ? current_ : to, to);
  Reveal(to);
}

bool CellGrid::eventFilter(QObject* watched, QEvent* event) {
  if (watched == editor_ && event->type() == QEvent::FocusOut) {
    if (static_cast<QFocusEvent*>(event)->reason() != Qt::PopupFocusReason) CommitEdit();
  } else if (watched == editor_ && event->type() == QEvent::KeyPress) {
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Escape) {
      CommitEdit();
      return true;
    }
  }
  return QAbstractScrollArea::eventFilter(watched, event);
}

}  // namespace qelora::recbrowse
