#include "registration/autolog/card/progress.h"

#include <algorithm>

namespace qelora::autolog {
namespace {

constexpr std::chrono::milliseconds kShowPeriod{50};
constexpr std::chrono::seconds kEstimatePeriod{5};

double PercentOf(std::int64_t part, std::int64_t whole) {
  return whole > 0 ? std::min(100.0 * part / whole, 100.0) : 100;
}

QString DurationText(qint64 seconds) {
  const auto two_digits = [](qint64 number) { return QString::number(number).rightJustified(2, '0'); };
  const qint64 days = seconds / 86'400;
  const qint64 hours = seconds / 3600 % 24;
  const qint64 minutes = seconds / 60 % 60;
  if (days > 0) return QString("%1дн. %2ч., %3м.").arg(days).arg(two_digits(hours), two_digits(minutes));
  if (hours > 0) return QString("%1ч., %2м.").arg(two_digits(hours), two_digits(minutes));
  if (minutes > 0) return QString("более %1 мин.").arg(two_digits(minutes));
  return QString("%1 сек.").arg(two_digits(seconds));
}

}  // namespace

QString FormatRemainingTime(double seconds) {
  return "Осталось " + DurationText(static_cast<qint64>(std::max(seconds, 0.0)));
}

ProgressMeter::ProgressMeter(std::int64_t total_bytes, Show show, const platform::Clock& clock)
    : total_bytes_(total_bytes),
      show_(std::move(show)),
      clock_(clock),
      estimated_at_(clock.Now()),
      next_show_(clock.Now()) {}

void ProgressMeter::StartFile(const QString& name, std::int64_t bytes) {
  progress_.file_name = name;
  file_bytes_ = bytes;
  file_moved_ = 0;
  Add(0);
}

void ProgressMeter::Add(std::int64_t bytes) {
  file_moved_ += bytes;
  moved_ += bytes;
  const auto now = clock_.Now();
  if (now < next_show_) return;
  next_show_ = now + kShowPeriod;
  if (now - estimated_at_ >= kEstimatePeriod) {
    const double bytes_per_s =
        (moved_ - moved_at_estimate_) / std::chrono::duration<double>(now - estimated_at_).count();
    if (bytes_per_s > 0) progress_.remaining = FormatRemainingTime((total_bytes_ - moved_) / bytes_per_s);
    moved_at_estimate_ = moved_;
    estimated_at_ = now;
  }
  progress_.file_percent = PercentOf(file_moved_, file_bytes_);
  progress_.total_percent = PercentOf(moved_, total_bytes_);
  show_(progress_);
}

}  // namespace qelora::autolog
