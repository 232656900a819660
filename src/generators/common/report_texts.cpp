#include "generators/common/report_texts.h"

#include <algorithm>

#include "platform/saturated.h"

namespace qelora::shaker {

QString DurationText(double seconds) {
  const int whole = std::max(platform::Saturated<int>(seconds), 0);
  return QString::asprintf("%02d:%02d:%02d", whole / 3600, whole / 60 % 60, whole % 60);
}

QString MomentText(const QDateTime& moment) {
  const QDate date = moment.date();
  const QTime time = moment.time();
  return QString::asprintf("Дата: %02d.%02d.%4d. Время: %2d:%02d:%02d", date.day(), date.month(), date.year(),
                           time.hour(), time.minute(), time.second());
}

}  // namespace qelora::shaker
