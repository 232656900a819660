#include "recording/reader/record_list.h"

#include <QHeaderView>

namespace qelora::reader {
namespace {

constexpr struct {
  const char* title;
  const char* tip;
} kColumns[] = {
    {"Название", "Название сигнала"},
    {"Частота", "Частота сигнала"},
    {"Длит.", "Длительность сигнала"},
    {"Дата", "Дата и время создания записи"},
};

struct TimeUnit {
  const char* name;
  double seconds;
};
constexpr TimeUnit kTimeUnits[] = {{"сек", 1},     {"мин", 60},      {"час", 3600},
                                   {"дн", 86'400}, {"нед", 604'800}, {"мес", 2'592'000}};

/// The largest unit of which the duration holds two.
TimeUnit UnitFor(double duration_s) {
  TimeUnit chosen = kTimeUnits[0];
  for (const TimeUnit& unit : kTimeUnits) {
    if (duration_s >= 2 * unit.seconds) chosen = unit;
  }
  return chosen;
}

QString RateText(double rate_hz) {
  constexpr double kLowestInKilohertz = 5000;
  return rate_hz >= kLowestInKilohertz ? QString::asprintf("%7.1f кГц", rate_hz / 1000)
                                       : QString::asprintf("%7.1f Гц", rate_hz);
}

}  // namespace

RecordList::RecordList(QWidget* parent) : QTreeWidget(parent) {
  setRootIsDecorated(false);
  setUniformRowHeights(true);
  setStyleSheet(
      "QTreeView::item { border: 0 solid palette(window); border-width: 0 1px 1px 0; padding: 0 4px; }"
      "QTreeView::item:selected { background: palette(highlight); color: palette(highlighted-text); }");
  for (int column = 0; column < std::ssize(kColumns); ++column) {
    headerItem()->setText(column, kColumns[column].title);
    headerItem()->setToolTip(column, kColumns[column].tip);
  }
  header()->setStretchLastSection(false);
  header()->setSectionResizeMode(QHeaderView::ResizeToContents);
  header()->setSectionResizeMode(0, QHeaderView::Stretch);
}

void RecordList::Show(const Record& record) {
  clear();
  for (const RecordedChannel& channel : record) {
    const TimeUnit unit = UnitFor(record.front().duration_s);
    const QString duration = QString::asprintf("%.1f %s", channel.duration_s / unit.seconds, unit.name);
    auto* row = new QTreeWidgetItem(this, {channel.name, RateText(channel.rate_hz), duration, channel.start});
    row->setToolTip(0, channel.name);
  }
}

}  // namespace qelora::reader
