#pragma once

#include <QString>
#include <cstdint>

#include "sync/Synchronization/navigation.h"

namespace qelora::synchronization {

/// What the three displays show of a source.
struct DisplayTexts {
  QString time;
  QString position;
  QString status;
};

/// Degrees and minutes, with one sign in front: "-0°30.00'". `minutes_width` counts the point and the decimals.
QString AngleText(double degrees, int minutes_width, int decimals);
QString PositionText(const Position& position);

/// Empty when there is no such date.
QString LocalTimeText(std::int64_t time_s);

QString ReceiverStatusText(const NavigationState& navigation, float shift_s);
QString ClockOffsetText(double offset_us);
QString LargestOffsetText(double offset_us);

/// For a record that is being played: the time in UTC, the position as it came, and no shift.
DisplayTexts PlayedTexts(const NavigationState& navigation);

}  // namespace qelora::synchronization
