#pragma once

#include <QString>

namespace qelora::measurements {

/// The nearest number with three significant decimal digits.
inline double RoundToThreeDigits(double value) {
  return QString::number(value, 'g', 3).toDouble();
}

}  // namespace qelora::measurements
