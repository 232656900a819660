#pragma once

#include <span>

#include "generators/randshake/tone.h"

namespace qelora::randshake {

/// One step of each line of the drive towards `target` × `level`, by at most -10 % and +20 %. A line that measures 0
/// is not corrected. Those under a tone cannot be measured, and keep their values relative to the lines around them.
void EqualiseDriveShape(std::span<const float> measured, std::span<const float> target, double level,
                        std::span<const LineRange> under_tones, std::span<float> shape);

/// Gives it a standard deviation of 1.
void NormaliseDriveShape(std::span<float> shape);

/// The mean of response over drive in g/V, from densities in g²/Hz and mV²/Hz, over the first stretch of lines in which
/// the target is above 0.
double TransferRatio(std::span<const float> response, std::span<const float> drive, std::span<const float> target);

}  // namespace qelora::randshake
