#include "activex/common/tick_list.h"

#include <QHeaderView>

namespace qelora::activex {
namespace {

enum FixedColumn { kBox, kNumber, kName, kFixedColumns };

constexpr QColor kStripeColor(248, 248, 248);

}  // namespace

TickList::TickList(const std::vector<Column>& columns, QWidget* parent)
    : QTableWidget(0, static_cast<int>(columns.size()), parent) {
  check_all_ = new QCheckBox(horizontalHeader());
  check_all_->setObjectName("check_all");
  check_all_->setFocusPolicy(Qt::NoFocus);

  horizontalHeader()->setMinimumSectionSize(columns[kBox].width);
  for (int column = 0; column < columnCount(); ++column) {
    setHorizontalHeaderItem(column, new QTableWidgetItem(columns[column].title));
    setColumnWidth(column, columns[column].width);
  }
  horizontalHeader()->setStretchLastSection(true);
  horizontalHeader()->setHighlightSections(false);
  horizontalHeader()->setSectionsClickable(false);
  verticalHeader()->hide();
  verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 6);
  setSelectionBehavior(SelectRows);
  setTabKeyNavigation(false);
  setEditTriggers(NoEditTriggers);
  setWordWrap(false);
  setAlternatingRowColors(true);
  QPalette colors = palette();
  colors.setColor(QPalette::Base, Qt::white);
  colors.setColor(QPalette::AlternateBase, kStripeColor);
  setPalette(colors);

  connect(check_all_, &QCheckBox::clicked, this, &TickList::ToggleAll);
  connect(this, &QTableWidget::cellChanged, this, [this](int, int column) {
    if (column == kBox) OnTicksChanged();
  });
}

void TickList::AddRow(const QString& name, bool ticked, const QStringList& further_texts) {
  const int row = rowCount();
  insertRow(row);
  setItem(row, kNumber, new QTableWidgetItem(QString::number(row + 1)));
  setItem(row, kName, new QTableWidgetItem);
  SetName(row, name);
  for (int column = kFixedColumns; const QString& text : further_texts) {
    auto* cell = new QTableWidgetItem(text);
    cell->setToolTip(text);
    setItem(row, column++, cell);
  }
  auto* box = new QTableWidgetItem;
  box->setCheckState(ticked ? Qt::Checked : Qt::Unchecked);
  setItem(row, kBox, box);
}

void TickList::RemoveRows() {
  setRowCount(0);
  OnTicksChanged();
}

QString TickList::Name(int row) const {
  return item(row, kName)->text();
}

void TickList::SetName(int row, const QString& name) {
  item(row, kName)->setText(name);
  item(row, kName)->setToolTip(name);
}

bool TickList::IsTicked(int row) const {
  return item(row, kBox)->checkState() == Qt::Checked;
}

void TickList::SetTicked(int row, bool ticked) {
  item(row, kBox)->setCheckState(ticked ? Qt::Checked : Qt::Unchecked);
}

QStringList TickList::ClearedNames() const {
  QStringList names;
  for (int row = 0; row < rowCount(); ++row) {
    if (!IsTicked(row) && !Name(row).isEmpty()) names << Name(row);
  }
  return names;
}

void TickList::updateGeometries() {
  QTableWidget::updateGeometries();
  if (!check_all_) return;
  constexpr int kIndent = 3;
  const QSize size = check_all_->sizeHint();
  check_all_->setGeometry({QPoint(kIndent, (horizontalHeader()->height() - size.height()) / 2), size});
}

int TickList::TickedRows() const {
  int ticked = 0;
  for (int row = 0; row < rowCount(); ++row) ticked += IsTicked(row);
  return ticked;
}

void TickList::OnTicksChanged() {
  const int ticked = TickedRows();
  check_all_->setCheckState(ticked == 0 ? Qt::Unchecked : ticked == rowCount() ? Qt::Checked : Qt::PartiallyChecked);
  emit TicksChanged();
}

void TickList::ToggleAll() {
  const bool tick = TickedRows() < rowCount();
  {
    const QSignalBlocker blocker(this);
    for (int row = 0; row < rowCount(); ++row) SetTicked(row, tick);
  }
  OnTicksChanged();
}

}  // namespace qelora::activex
