#pragma once

#include <QString>

namespace qelora::dcgauge {

/// What a meter of this unit is called; the channel's name is to follow.
QString TitleFor(const QString& unit);

/// A finite standard deviation with one significant digit, or two when the first is 1.
QString DeviationText(double deviation);

}  // namespace qelora::dcgauge
