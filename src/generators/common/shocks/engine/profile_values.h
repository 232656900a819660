#pragma once

#include <QString>
#include <algorithm>
#include <cmath>
#include <type_traits>
#include <vector>

#include "generators/common/control/motion.h"
#include "generators/common/control/profile_file.h"
#include "generators/common/control/shaker_info.h"
#include "platform/numbers.h"
#include "platform/saturated.h"

/// How numbers come into a shock profile, from its file or its editor.
namespace qelora::shaker {

inline constexpr int kMostShocks = 99'999;

/// What a field of a profile may hold.
struct ValueRange {
  float min;
  float max;

  template <typename Number>
  void Limit(Number& value) const {
    value = static_cast<Number>(std::clamp<double>(value, min, std::max(min, max)));
  }
};

/// Of the amplitude in a profile. A project may have been made for a stronger shaker, so only a start judges it by the
/// one in use.
inline constexpr ValueRange kAmplitudeRange{0, 9999.99f};

/// Of an amplitude on this shaker, in the control channel's unit. While there is no shaker, only the field's digits
/// limit it.
inline ValueRange AmplitudeRange(const SHAKERINFO& shaker, const QString& unit) {
  constexpr float kWidest = 999.99f;
  return {0, shaker.acceleration_g > 0 ? static_cast<float>(shaker.acceleration_g / GravitiesPerUnit(unit)) : kWidest};
}

/// The line of a profile's file that names the unit of its accelerations; empty when it names none.
inline QString ReadUnit(const QString& line) {
  return IsAccelerationUnit(line.trimmed()) ? line.trimmed() : QString();
}

/// Reads the numbers that the line begins with. From the first word that is no finite number on, the fields stay as
/// they are.
template <typename... Fields>
void ScanFields(const QString& line, Fields&... fields) {
  const std::vector<double> numbers = platform::LeadingNumbers(line);
  auto next = numbers.begin();
  const auto scan = [&]<typename Field>(Field& field) {
    if (next == numbers.end() || !std::isfinite(static_cast<float>(*next))) return false;
    field = std::is_floating_point_v<Field> ? static_cast<Field>(*next)
                                            : static_cast<Field>(platform::Saturated<int>(*next));
    ++next;
    return true;
  };
  (scan(fields) && ...);
}

}  // namespace qelora::shaker
