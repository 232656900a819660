#include "analysis/eventtrigger/event_rows.h"

#include <cmath>

#include "platform/numbers.h"

namespace qelora::eventtrigger {
namespace {

constexpr char kRowTime[] = "dd:MM:yyyy hh.mm.ss";
constexpr char kStarted[] = "Запуск детектора";

/// Three digits, and large values in full.
QString ShortNumber(double value) {
  return platform::FormatNumber(std::abs(value) < 999.5 ? u"%.3g" : u"%.0f", value);
}

EventRow RowWithCells(const QStringList& cells) {
  return {cells, cells.join('\t')};
}

EventRow RowAt(const Moment& moment, const QString& comment) {
  using platform::FormatNumber;
  const auto angle = [&](float Direction::*degrees) {
    return moment.direction ? FormatNumber(u"%.1f", *moment.direction.*degrees) : QString();
  };
  return RowWithCells({NearestSecond(moment.time_s).toString(kRowTime), ShortNumber(moment.amplitude),
                       angle(&Direction::azimuth_degrees), angle(&Direction::elevation_degrees), comment});
}

}  // namespace

QDateTime NearestSecond(double time_s) {
  return QDateTime::fromSecsSinceEpoch(std::llround(time_s));
}

EventRow FirstRow(const QDateTime& time) {
  return RowWithCells({time.toString("dd:MM:yyyy hh:mm:ss"), "", "", "", kStarted});
}

EventRow SwitchRow(const QDateTime& time, bool started) {
  EventRow row = RemarkRow(time, started ? kStarted : "Остановка детектора");
  row.log_line = time.toString("dd.MM.yyyy hh:mm:ss") + "\t\t\t\t" + row.cells.last();
  return row;
}

EventRow RemarkRow(const QDateTime& time, const QString& remark) {
  return RowWithCells({time.toString(kRowTime), "", "", "", remark});
}

EventRow RowOf(const EventNotice& notice) {
  if (notice.is_start) return RowAt(notice.moment, "Превышен порог детектирования");
  const QString comment = "Событие завершено";
  if (notice.HasRecord()) return RowAt(notice.moment, comment);
  EventRow row = RemarkRow(NearestSecond(notice.moment.time_s), comment);
  row.log_line = row.cells.first() + '\t' + comment;
  return row;
}

std::vector<EventRow> RowsOf(const EventAnalysis& analysis) {
  const Finding& detector = analysis.detector_maximum;
  std::vector rows{RowAt(detector.moment, "Максимальный сигнал детектора = " + ShortNumber(detector.value)),
                   RowAt(analysis.amplitude_maximum.moment, "Максимальная амплитуда исходного сигнала")};
  if (analysis.period) {
    const QString comment = "Основной период за время события " + ShortNumber(analysis.period->value) + " сек";
    rows.push_back({{"", "", "", "", comment}, "\t\t\t\t\t\t" + comment});
  }
  return rows;
}

}  // namespace qelora::eventtrigger
