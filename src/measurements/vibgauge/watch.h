#pragma once

#include "measurements/vibgauge/settings.h"
#include "measurements/vibgauge/vibration.h"

/// From a reading to the values that are shown, and from those to an alarm.
namespace qelora::vibgauge {

PerQuantity<float> ValuesOf(const VibrationChain::Reading& reading, ValueKind kind);

/// Whether a value may be held against its threshold. Filters that start from rest overshoot many times over, so not
/// before they have settled, also after a gap. Where no block could be read there is no value.
bool IsFitToJudge(const VibrationChain::Reading& reading, Quantity quantity, const Settings& settings);

/// How a quantity stands to its threshold; `kOff` while it is not guarded.
enum class Verdict { kOff, kBelow, kExceeded };

Verdict Judge(const VibrationChain::Reading& reading, Quantity quantity, const Settings& settings);

}  // namespace qelora::vibgauge
