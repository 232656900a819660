#include "activex/stepselect/dial.h"

#include <algorithm>
#include <cmath>

namespace qelora::activex {
namespace {

constexpr double kStraightDown = 270;
constexpr double kFreeNotchDegrees = 5;
constexpr double kAtEnd = 1e-9;

double Wrapped(double number, double period) {
  return number - period * std::floor(number / period);
}

}  // namespace

double Dial::AngleOf(double position) const {
  return StartDegrees() - position * SpacingDegrees();
}

double Dial::PositionToward(double degrees) const {
  const double within_one_turn = kStraightDown - Wrapped(kStraightDown - degrees, 360);
  return Settled((StartDegrees() - within_one_turn) / SpacingDegrees());
}

double Dial::Turned(double position, int direction) const {
  if (IsNumbered() && direction < 0 && position <= kAtEnd) return LastMark();
  if (IsNumbered() && direction > 0 && position >= LastMark() - kAtEnd) return 0;
  return Settled(position + direction * (snaps ? Detent() : kFreeNotchDegrees / SpacingDegrees()));
}

double Dial::StartDegrees() const {
  if (!IsNumbered()) return kStraightDown;
  return marks < 4 ? 210 : 225;
}

double Dial::SpacingDegrees() const {
  if (!IsNumbered()) return 360.0 / marks;
  return 2 * (StartDegrees() - 90) / LastMark();  // The arc is symmetrical about the top.
}

double Dial::Settled(double position) const {
  if (snaps) position = std::floor(position / Detent() + 0.5) * Detent();
  return IsNumbered() ? std::clamp<double>(position, 0, LastMark()) : Wrapped(position, marks);
}

}  // namespace qelora::activex
