#pragma once

#include "measurements/vibgauge/settings.h"
#include "measurements/vibgauge/vibration.h"

/// From a reading to the values that are shown, and from those to an alarm.
namespace qelora::vibgauge {

PerQuantity<float> ValuesOf(const Levels& levels, ValueKind kind);

/// How a quantity stands to its threshold.
enum class Verdict {
  kOff,      ///< It is not guarded.
  kResting,  ///< Nothing can be said yet: the signal had a break.
  kBelow,
  kExceeded,
};

/// Without a value there is no alarm. But while a quantity has none, that of the band's upper part may exceed in its
/// place: pauses may follow each other faster than the whole band settles.
Verdict Judge(const VibrationChain::Reading& reading, Quantity quantity, const Settings& settings);

}  // namespace qelora::vibgauge
