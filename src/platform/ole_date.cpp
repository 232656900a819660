#include "platform/ole_date.h"

#include <cmath>

namespace qelora::platform {
namespace {

constexpr double kMillisecondsPerDay = 86'400'000;
constexpr double kDayBeforeYear100 = -657'435;
constexpr double kFirstDayOfYear10000 = 2'958'466;

QDate Epoch() {
  return {1899, 12, 30};
}

}  // namespace

// Before the epoch the days count backwards, but the fraction still counts from midnight.

double ToOleDate(const QDateTime& time) {
  const auto days = static_cast<double>(Epoch().daysTo(time.date()));
  const double fraction = time.time().msecsSinceStartOfDay() / kMillisecondsPerDay;
  return days < 0 ? days - fraction : days + fraction;
}

QDateTime FromOleDate(double date, Qt::TimeSpec zone) {
  if (!(date > kDayBeforeYear100 && date < kFirstDayOfYear10000)) return {};
  double days = 0;
  const double fraction = std::abs(std::modf(date, &days));
  const QDateTime clock =
      Epoch().addDays(std::llround(days)).startOfDay(Qt::UTC).addMSecs(std::llround(fraction * kMillisecondsPerDay));
  return {clock.date(), clock.time(), zone};
}

}  // namespace qelora::platform
