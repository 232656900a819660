#include "sync/Synchronization/texts.h"

#include <cmath>
#include <ctime>

namespace qelora::synchronization {
namespace {

QString CalendarText(const UtcTime& time) {
  return QString::asprintf("%02d.%02d.%04d %02d:%02d:%02d", time.day, time.month + 1, time.year + 1900, time.hour,
                           time.minute, time.second);
}

QString StatusWithShift(const NavigationState& navigation, const QString& shift) {
  return QString("Спутники %1 (%2), Сдвиг %3 с").arg(navigation.sat_in_use).arg(navigation.sat_in_view).arg(shift);
}

}  // namespace

QString AngleText(double degrees, int minutes_width, int decimals) {
  // Rounded first, so that 60 minutes become a degree.
  const double per_minute = std::pow(10, decimals);
  const double per_degree = 60 * per_minute;
  const double steps = std::round(std::abs(degrees) * per_degree);
  return QString::asprintf("%s%.0f°%0*.*f'", degrees < 0 && steps > 0 ? "-" : "", std::floor(steps / per_degree),
                           minutes_width, decimals, std::fmod(steps, per_degree) / per_minute);
}

QString PositionText(const Position& position) {
  return "Коорд. " + AngleText(position.latitude_deg, 5, 2) + ", " + AngleText(position.longitude_deg, 5, 2);
}

QString LocalTimeText(std::int64_t time_s) {
  constexpr std::int64_t kYear3000 = 32'503'680'000;
  const std::time_t time = time_s;
  std::tm local{};
  if (time_s < 0 || time_s > kYear3000 || !::localtime_r(&time, &local)) return {};
  return CalendarText({local.tm_year, local.tm_mon, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec});
}

QString ReceiverStatusText(const NavigationState& navigation, float shift_s) {
  return StatusWithShift(navigation, QString::asprintf("%7.3f", shift_s));
}

QString ClockOffsetText(double offset_us) {
  return QString::asprintf("Сдвиг %.3f мкс", offset_us);
}

QString LargestOffsetText(double offset_us) {
  return QString::asprintf("Макс. сдвиг %.3f мкс", offset_us);
}

DisplayTexts PlayedTexts(const NavigationState& navigation) {
  const QString position = navigation.quality != 0 ? PositionText(navigation.position) : QString();
  const QString time = navigation.Time() > 0 ? CalendarText(navigation.utc) : QString();
  return {time, position, StatusWithShift(navigation, "0.000")};
}

}  // namespace qelora::synchronization
