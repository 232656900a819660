#pragma once

#include <QString>

namespace qelora::chart {

/// How many rows a copied table has at most: more would hold up the window, in which a test may have to be stopped.
inline constexpr int kMostTableRows = 65500;

/// The read-out of a curve's value in its format; "NaN" where the curve has none.
QString ValueText(QStringView format, double value);

}  // namespace qelora::chart
