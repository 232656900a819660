#pragma once

#include <QString>

#include "analysis/common/options.h"

namespace qelora::analysis {

/// What a spectrum is measured in.
struct Unit {
  QString text;
  float reference = 0;     ///< The level of 0 dB.
  double power_scale = 1;  ///< Turns a power in the channel's unit and seconds into one in this unit.

  bool operator==(const Unit&) const = default;
};

/// The unit of a channel's signal after integration or differentiation. Integrated accelerations and velocities come
/// out in millimetres, and a standard reference level becomes that of the new quantity.
Unit DeriveUnit(const QString& channel_unit, float channel_reference, Integration integration);

/// The decimals that the first digit of a reference needs, but at least `fewest_decimals`.
int ReferenceDecimals(float reference, int fewest_decimals);
/// Such as "дБ(0.001мВ)".
QString DecibelUnitText(const Unit& unit, int fewest_decimals);

/// What integration or differentiation adds to the unit of a power, such as "/с^2": for either factor once.
QString CrossUnitSuffix(Integration integration);
/// The unit of a cross spectrum, such as "мВ*g/с^2".
QString CrossUnit(const QString& first_unit, const QString& second_unit, Integration integration);

}  // namespace qelora::analysis
