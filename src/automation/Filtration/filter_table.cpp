#include "automation/Filtration/filter_table.h"

#include <QHeaderView>
#include <QKeyEvent>
#include <algorithm>
#include <utility>

#include "activex/levelbar/level_delegate.h"
#include "measurements/common/controls.h"

namespace qelora::filtration {

CFilterTable::CFilterTable() : QTableWidget(0, kColumns) {
  constexpr int kRowPadding = 4;
  constexpr struct {
    const char* caption;
    const char* hint;
  } kHeaders[kColumns] = {{"№", "Порядковый номер фильтра"},
                          {"Название фильтра", "Название фильтра"},
                          {"Уровень", measurements::kLevelHint},
                          {"Параметры фильтра", "Информация о полученном фильтре"}};
  for (int column = 0; column < kColumns; ++column) {
    setHorizontalHeaderItem(column, new QTableWidgetItem(kHeaders[column].caption));
    horizontalHeaderItem(column)->setToolTip(kHeaders[column].hint);
  }
  horizontalHeader()->setHighlightSections(false);
  verticalHeader()->hide();
  verticalHeader()->setDefaultSectionSize(fontMetrics().height() + kRowPadding);
  setItemDelegateForColumn(kLevel, new activex::LevelDelegate(this));
  setEditTriggers(NoEditTriggers);
  setSelectionMode(NoSelection);  // It would hide the row's colour.
  setTabKeyNavigation(false);
  setWordWrap(false);

  connect(this, &QTableWidget::currentCellChanged, this, &CFilterTable::MarkCurrentRow);
  connect(horizontalHeader(), &QHeaderView::sectionClicked, this, [this](int column) {
    const bool descending = std::exchange(next_sort_descends_, !next_sort_descends_);
    if (column == kName) emit SortAsked(descending);
  });
}

void CFilterTable::SetFilterCount(int count) {
  if (count == rowCount()) return;
  const QSignalBlocker quiet(this);
  const int current = std::clamp(currentRow(), 0, count - 1);
  const int first_new = rowCount();
  setRowCount(count);
  for (int row = first_new; row < count; ++row) {
    for (int column = 0; column < kColumns; ++column) setItem(row, column, new QTableWidgetItem);
    item(row, kNumber)->setText(QString::number(row + 1));
  }
  Select(current);
  MarkCurrentRow();
}

void CFilterTable::ShowFilter(int row, const QString& name, const QString& summary, bool is_slow) {
  constexpr QColor kSlowColor(255, 128, 128), kFilteredColor(192, 255, 192);
  item(row, kName)->setText(name);
  item(row, kSummary)->setText(summary);
  item(row, kSummary)->setToolTip(summary);
  for (int column = 0; column < kColumns; ++column) {
    if (column != kNumber || row != currentRow())
      item(row, column)->setBackground(is_slow ? kSlowColor : kFilteredColor);
  }
}

void CFilterTable::ShowLevel(int row, double level) {
  item(row, kLevel)->setData(activex::LevelDelegate::kLevelRole, level);
}

void CFilterTable::SelectNextNamed(const QString& text) {
  for (int step = 1; step <= rowCount(); ++step) {
    const int row = (currentRow() + step) % rowCount();
    if (item(row, kName)->text().contains(text)) return Select(row);
  }
}

CFilterTable::Widths CFilterTable::ColumnWidths() const {
  return {columnWidth(kNumber), columnWidth(kName), columnWidth(kLevel), columnWidth(kSummary)};
}

void CFilterTable::SetColumnWidths(const Widths& widths) {
  for (int column = 0; column < kColumns; ++column) setColumnWidth(column, widths[column]);
}

void CFilterTable::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Delete) return emit DeleteAsked();
  if (event->matches(QKeySequence::Copy)) return emit CopyAsked();
  if (event->matches(QKeySequence::Paste)) return emit PasteAsked();
  QTableWidget::keyPressEvent(event);
}

void CFilterTable::MarkCurrentRow() {
  for (int row = 0; row < rowCount(); ++row) {
    const bool is_current = row == currentRow();
    item(row, kNumber)->setBackground(is_current ? palette().highlight() : item(row, kName)->background());
    item(row, kNumber)->setForeground(is_current ? palette().highlightedText() : palette().text());
  }
}

}  // namespace qelora::filtration
