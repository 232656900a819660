#include "viewer/recbrowse/archive/import_request.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>

#include "platform/numbers.h"

namespace qelora::recbrowse {

std::vector<AveragingInterval> StandardIntervals() {
  return {{kNoAveragingText, 0}, {"1мкс", 1e-6}, {"1мс", 1e-3},    {"1с", 1},         {"1мин", 60},
          {"1ч", 3600},          {"1д", 86400},  {"1нед", 604800}, {"1мес", 2592000}, {"1год", 31536000}};
}

std::optional<double> ParseInterval(const QString& text) {
  static const QRegularExpression kAmountAndUnit(R"(^([\d.,]*)\s*(\S*))");
  const auto match = kAmountAndUnit.match(text.trimmed().toLower());
  const std::vector<AveragingInterval> units = StandardIntervals();
  const auto unit = std::ranges::find(units, '1' + match.captured(2), &AveragingInterval::text);
  const std::optional<double> amount = match.captured(1).isEmpty() ? 0 : platform::ParseNumber(match.captured(1));
  if (unit == units.end() || !amount) return std::nullopt;
  return std::round(*amount * unit->time_s * 1e6) / 1e6;
}

std::optional<int> ProposeInterval(std::span<const AveragingInterval> intervals, const SignalDescriptor& channel,
                                   double chosen_s) {
  constexpr double kManyPoints = 1500;
  constexpr double kProposedPoints = 1000;
  if (chosen_s > 0 && channel.duration_s / chosen_s < kManyPoints) return std::nullopt;
  if (channel.duration_s * channel.frq_hz <= kManyPoints) return std::nullopt;
  const double ideal_s = channel.duration_s / kProposedPoints;
  double best_distance_s = 10 * ideal_s;
  std::optional<int> best;
  for (int index = 0; index < std::ssize(intervals); ++index) {
    const double distance_s = std::abs(intervals[index].time_s - ideal_s);
    if (distance_s > best_distance_s) continue;
    best_distance_s = distance_s;
    best = index;
  }
  return best;
}

void LimitRequest(SignalDescriptor& request, std::int64_t start_time, double duration_s) {
  const auto start_s = static_cast<double>(start_time - request.start_time);
  request.duration_s = std::max(std::min(start_s + duration_s, request.duration_s) - std::max(start_s, 0.0), 0.0);
  request.start_time = start_time;
}

QString RequestRefusal(const SignalDescriptor& request, bool averaged) {
  constexpr double kMostPoints = 500'000;
  if (averaged && request.duration_s > kMostPoints * request.aver_time_s) {
    return "Выбрана слишком большая продолжительность для данного времени усреднения\n"
           "Уменьшите продолжительность или увеличьте усреднение.";
  }
  // An interval alone averages nothing: the samples come as they are.
  if (!request.IsAveraged() && request.duration_s * request.frq_hz > kMostPoints) {
    return "Выбрана слишком большая продолжительность.\nУменьшите продолжительность или используйте усреднение.";
  }
  return {};
}

}  // namespace qelora::recbrowse
