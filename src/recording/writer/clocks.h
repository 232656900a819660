#pragma once

#include <limits>
#include <span>
#include <vector>

#include "recording/writer/order.h"

namespace qelora::writer {

inline constexpr double kNow = std::numeric_limits<double>::infinity();

/// A record goes by the time of that of its inputs which is ahead. This is what it has reached; the server's time when
/// `channels` has no input.
double PresentTime(dataport::CDataportCtrl& port, std::span<const Channel> channels);

/// What to add to that time to name a moment by the computer's clock.
double StartTimeByClock(dataport::CDataportCtrl& port, std::span<const Channel> channels);

/// Sets how far each channel's own time was behind that time at `at_s`, because its module's clock is slower. Modules
/// that share a clock get the same, and what a program publishes gets that of its source.
void MeasureLags(dataport::CDataportCtrl& port, std::span<Channel> channels, double at_s = kNow);

}  // namespace qelora::writer
