#include "graphs/stripchart/value_table.h"

#include "activex/levelbar/level_delegate.h"
#include "graphs/stripchart/row_labels.h"

namespace qelora::stripchart {

CAllTable::CAllTable(const dataport::CDataportCtrl& port)
    : CListCtrlEx({"Параметр", "Значение", "Ед. изм.", "Уровень"}), port_(port) {
  constexpr int kWidth = 360;
  constexpr std::chrono::milliseconds kLevelPeriod{200};
  setFixedWidth(kWidth);
  setWordWrap(false);
  setColumnWidth(kParameter, 140);
  setColumnWidth(kValue, 75);
  setColumnWidth(kUnit, 62);
  setColumnWidth(kLevel, 60);
  setItemDelegateForColumn(kLevel, new activex::LevelDelegate(this));
  level_timer_.callOnTimeout(this, &CAllTable::ShowLevels);
  level_timer_.start(kLevelPeriod);
}

void CAllTable::Configure(const Settings& settings, const frame::ChannelList& channels) {
  channels_.assign(settings.rows.channels.begin(), settings.rows.channels.begin() + settings.rows.count);
  setRowCount(settings.rows.count);
  for (int row = 0; row < rowCount(); ++row) {
    const RowLabel label = BuildCurveLabel(settings, row, channels);
    if (label.parameter != Text(row, kParameter) || label.unit != Text(row, kUnit)) SetText(row, kValue, {});
    SetText(row, kParameter, label.parameter);
    item(row, kParameter)->setToolTip(label.parameter);
    SetText(row, kUnit, label.unit);
    SetText(row, kLevel, {});
  }
}

void CAllTable::ShowValues(std::span<const float> values) {
  for (int row = 0; row < std::ssize(values); ++row) SetText(row, kValue, FormatValue(values[row]));
}

void CAllTable::ShowLevels() {
  if (!isVisible()) return;
  for (int row = std::max(rowAt(0), 0); row < rowCount() && rowViewportPosition(row) < viewport()->height(); ++row) {
    item(row, kLevel)->setData(activex::LevelDelegate::kLevelRole, port_.CurLevel(channels_[row]));
  }
}

}  // namespace qelora::stripchart
