#pragma once

#include <QStringList>

#include "analysis/crosslag/description.h"
#include "analysis/crosslag/held_curves.h"

/// The texts of the program's files: see docs/programs/crosslag.md.
namespace qelora::crosslag {

inline constexpr char kResultPrefix[] = "crosslag_";

/// The level, and the other curves that are on. One that has no values yet reads "nan".
QString CorrelationTable(const Description& measured, const Correlation& curves, const HeldCurves& held);
QStringList CorrelogramComments(const Description& measured);

}  // namespace qelora::crosslag
