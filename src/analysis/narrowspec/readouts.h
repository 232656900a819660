#pragma once

#include <QString>
#include <span>

#include "analysis/narrowspec/measurement.h"

/// The texts in which a measurement's values are shown.
namespace qelora::narrowspec {

/// The unit of the linear scale, such as "мВ/Гц^1/2".
QString LinearUnit(const Measurement& measurement);
/// Such as "дБ(0.001мВ)".
QString DecibelUnit(const Measurement& measurement);
/// The unit of the levels as they are: `LinearUnit`, or such as "дБ(0.001мВ)".
QString LevelUnit(const Measurement& measurement);

/// The chart's format for a frequency, with the decimals that tell two lines apart.
QString FrequencyFormat(double line_step_hz);
/// The chart's format for a level, from the representation's tag to the unit. `max_level` is the channel's.
QString LevelFormat(const Measurement& measurement, float max_level);

struct PeakTexts {
  QString frequency;
  QString level;
};

/// The highest line of a spectrum.
PeakTexts DescribePeak(const Measurement& measurement, std::span<const float> levels);

}  // namespace qelora::narrowspec
