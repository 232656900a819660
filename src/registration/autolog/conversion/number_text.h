#pragma once

#include <QString>

namespace qelora::autolog {

/// Numbers of the signal headers and tables, in the form that other programs know there: two decimals for a rate, six
/// for a level. Only a value that this form would falsify has more.
QString RateText(double rate_hz);
QString LevelText(double level);

}  // namespace qelora::autolog
