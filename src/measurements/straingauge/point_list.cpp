#include "measurements/straingauge/point_list.h"

#include <QHeaderView>
#include <QLineEdit>
#include <algorithm>
#include <cmath>

#include "platform/decimal_text.h"
#include "platform/numbers.h"

namespace qelora::straingauge {

PointList::PointList(const double& live_reading) : CListCtrlEx({"", "Показания"}), live_reading_(&live_reading) {
  SetColumnEditor(kValue, Editor::kNumber);
  SetColumnEditor(kReading, Editor::kNumber);
  horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
}

void PointList::SetUnit(const QString& unit) {
  horizontalHeaderItem(kValue)->setText(unit);
}

void PointList::SetPoints(std::span<const CalibrationPoint> points) {
  setRowCount(0);
  for (const auto& [reading, value] : points) {
    AppendRow({platform::DecimalText(value), platform::DecimalText(reading)});
  }
  setRowCount(std::max(rowCount(), kFewestRows));
}

std::vector<CalibrationPoint> PointList::Points() const {
  std::vector<CalibrationPoint> points;
  CalibrationPoint point;
  for (int row = 0; row < rowCount(); ++row) {
    point.reading = platform::ParseNumber(Text(row, kReading)).value_or(point.reading);
    point.value = platform::ParseNumber(Text(row, kValue)).value_or(point.value);
    points.push_back(point);
  }
  return points;
}

bool PointList::edit(const QModelIndex& cell, EditTrigger trigger, QEvent* event) {
  const bool opened = CListCtrlEx::edit(cell, trigger, event);
  if (auto* editor = qobject_cast<QLineEdit*>(indexWidget(cell)); editor && editor->actions().isEmpty()) {
    auto* take = new QAction("Взять данные с индикатора", editor);
    connect(take, &QAction::triggered, editor, [this, editor] {
      if (std::isfinite(*live_reading_)) editor->setText(platform::FormatNumber(u"%6.7f", *live_reading_));
    });
    editor->insertAction(nullptr, take);
    editor->setContextMenuPolicy(Qt::ActionsContextMenu);
  }
  return opened;
}

}  // namespace qelora::straingauge
