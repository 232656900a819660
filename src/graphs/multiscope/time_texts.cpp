#include "graphs/multiscope/time_texts.h"

#include <QDateTime>
#include <algorithm>
#include <cmath>

namespace qelora::multiscope {

TimeTexts TimeTextsOf(double time_s, double start_s) {
  constexpr double kFarthestS = 1e11;
  constexpr qint64 kDayMs = 86'400'000;
  const qint64 time_ms = std::llround(1000 * std::clamp(time_s, -kFarthestS, kFarthestS));
  const qint64 days = std::abs(time_ms) / kDayMs;
  const QTime of_day = QTime::fromMSecsSinceStartOfDay(std::abs(time_ms) % kDayMs);
  const QDateTime moment = QDateTime::fromMSecsSinceEpoch(std::llround(1000 * start_s) + time_ms);
  return {.relative = (time_ms < 0 ? "-" : "") + (days != 0 ? QString::number(days) + '/' : QString()) +
                      of_day.toString("H:mm:ss.zzz").chopped(2),
          .time = moment.toString("HH:mm:ss.zzz"),
          .date = moment.toString("dd.MM.yyyy")};
}

}  // namespace qelora::multiscope
