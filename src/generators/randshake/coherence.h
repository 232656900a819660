#pragma once

#include <span>

namespace qelora::randshake {

/// Whether an answer of at least `least_gain` times the drive would show in what a sensor gave, and does not, however
/// much else it gave. Both spans are of one second, with the drive between `low_hz` and `high_hz`; the sensor's module
/// may be 0.3 s early or late.
bool LacksAnswer(std::span<const float> drive, std::span<const float> heard, double low_hz, double high_hz,
                 double least_gain);

}  // namespace qelora::randshake
