#pragma once

#include <QLocale>
#include <QString>
#include <cmath>

namespace qelora::measurements {

/// The nearest number with three significant decimal digits.
inline double RoundToThreeDigits(double value) {
  return QString::number(value, 'g', 3).toDouble();
}

/// With so many decimals; but a small number that they would change keeps three digits, since 0.005 is not 0.01.
inline QString RoundedText(double value, int decimals) {
  constexpr double kSmallestShown = 1e-6;
  const QString text = QString::number(value, 'f', decimals);
  const double rounded = RoundToThreeDigits(value);
  const bool is_kept = std::abs(value) >= 1 || std::abs(value) < kSmallestShown || text.toDouble() == rounded;
  return is_kept ? text : QString::number(rounded, 'f', QLocale::FloatingPointShortest);
}

}  // namespace qelora::measurements
