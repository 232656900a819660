#pragma once

#include <QString>

namespace qelora::chart {

/// The read-out of a curve's value in its format; "NaN" where the curve has none.
QString ValueText(QStringView format, double value);

}  // namespace qelora::chart
