#pragma once

#include <QDateTime>
#include <QStringList>
#include <vector>

#include "analysis/eventtrigger/worker.h"

/// The texts of the event list and of the log.
namespace qelora::eventtrigger {

struct EventRow {
  /// Time, amplitude, azimuth, elevation and comment.
  QStringList cells;
  QString log_line;
};

/// The local time of so many seconds since 1970.
QDateTime NearestSecond(double time_s);

EventRow FirstRow(const QDateTime& time);
/// For the button "Стоп" or "Старт".
EventRow SwitchRow(const QDateTime& time, bool started);
EventRow RemarkRow(const QDateTime& time, const QString& remark);
EventRow RowOf(const EventNotice& notice);
std::vector<EventRow> RowsOf(const EventAnalysis& analysis);

}  // namespace qelora::eventtrigger
