#pragma once

#include <QString>
#include <optional>

namespace qelora::devhub {

/// "%g", or with so many digits.
inline QString GeneralText(double value, int digits = 6) {
  return QString::number(value, 'g', digits);
}

/// Enough digits to tell any two floats apart.
inline constexpr int kExactFloatDigits = 9;

/// The number that the user has typed, unless it is too large.
std::optional<float> ParseFloat(const QString& text);

}  // namespace qelora::devhub
