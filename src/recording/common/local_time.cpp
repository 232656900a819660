#include "recording/common/local_time.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace qelora::recording {

qint64 MomentOfLocalTime(QDate date, QTime time, const QDateTime& about) {
  constexpr qint64 kDayS = 24 * 3600;
  const auto offset_at = [](qint64 moment) { return QDateTime::fromSecsSinceEpoch(moment).offsetFromUtc(); };
  const qint64 local_s = QDateTime(date, time, Qt::UTC).toSecsSinceEpoch();
  const auto misfit = [&](qint64 moment) {
    return std::pair(moment + offset_at(moment) != local_s, std::abs(moment - about.toSecsSinceEpoch()));
  };
  const auto fits_better = [&](qint64 a, qint64 b) { return misfit(a) < misfit(b); };
  return std::min({local_s - offset_at(local_s - kDayS), local_s - offset_at(local_s + kDayS)}, fits_better);
}

}  // namespace qelora::recording
