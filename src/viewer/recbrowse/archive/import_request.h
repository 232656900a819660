#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "viewer/recbrowse/data/signal_descriptor.h"

/// The rules behind the import dialog.
namespace qelora::recbrowse {

inline constexpr char kNoAveragingText[] = "Не усреднять";

struct AveragingInterval {
  QString text;
  double time_s = 0;
};

/// No averaging, and then one of each unit from a microsecond to a year.
std::vector<AveragingInterval> StandardIntervals();

/// The seconds of "5 мин" or "1.5с", to a microsecond. Empty for an unknown unit.
std::optional<double> ParseInterval(const QString& text);

/// The index of the interval that gives a channel about a thousand points. Empty when the channel is short enough as it
/// is or with `chosen_s`, which is 0 for no averaging, and when no interval comes near.
std::optional<int> ProposeInterval(std::span<const AveragingInterval> intervals, const SignalDescriptor& channel,
                                   double chosen_s);

/// Asks only for so long from `start_time` on, as far as the channel reaches.
void LimitRequest(SignalDescriptor& request, std::int64_t start_time, double duration_s);

/// What is wrong with a request of too many points; empty for one that may be sent.
QString RequestRefusal(const SignalDescriptor& request, bool averaged);

}  // namespace qelora::recbrowse
