#include "devices/devhub/views/fitted_list.h"

#include <QHeaderView>
#include <numeric>

namespace qelora::devhub {
namespace {

constexpr int kColumnMargins = 16;
constexpr int kWidestFittedText = 1000;

}  // namespace

FittedList::FittedList() {
  setRootIsDecorated(false);
  setItemsExpandable(false);
  header()->setStretchLastSection(false);
  header()->setSectionsMovable(false);
  header()->setMinimumSectionSize(kColumnMargins);
}

void FittedList::InsertColumnFit(const QString& caption, Qt::Alignment alignment) {
  const int column = static_cast<int>(base_widths_.size());
  base_widths_.push_back(kColumnMargins);
  FitColumnToText(column, caption);
  headerItem()->setText(column, caption);
  headerItem()->setData(column, Qt::TextAlignmentRole, (alignment | Qt::AlignVCenter).toInt());
}

void FittedList::FitColumnToText(int column, const QString& text, int more) {
  const int width = fontMetrics().horizontalAdvance(text);
  if (width > 0 && width <= kWidestFittedText) WidenColumn(column, width + more + kColumnMargins);
}

void FittedList::WidenColumn(int column, int width) {
  base_widths_[column] = std::max(base_widths_[column], width);
}

QTreeWidgetItem* FittedList::AddRow(const QString& text, int height) {
  auto* row = new QTreeWidgetItem(this, {text});
  row->setSizeHint(0, {0, std::max(height, fontMetrics().height())});
  return row;
}

int FittedList::BaseWidth() const {
  return std::reduce(base_widths_.begin(), base_widths_.end());
}

void FittedList::FitColumns() {
  const double factor = static_cast<double>(viewport()->width()) / BaseWidth();
  for (int column = 0; const int base : base_widths_) setColumnWidth(column++, static_cast<int>(base * factor));
}

void FittedList::resizeEvent(QResizeEvent* event) {
  QTreeWidget::resizeEvent(event);
  FitColumns();
}

}  // namespace qelora::devhub
