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

/// Such as "дБ(0.001мВ)": the reference gets the decimals that its first digit needs, but at least `fewest_decimals`.
QString DecibelUnitText(const Unit& unit, int fewest_decimals);

}  // namespace qelora::analysis
