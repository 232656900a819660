#pragma once

#include <QByteArray>
#include <array>
#include <charconv>
#include <concepts>
#include <limits>

namespace qelora::formats {

/// The number with as many digits as bring it back: "%.9g" of a float, "%.17g" of a double.
template <std::floating_point Real>
QByteArray ExactText(Real value) {
  std::array<char, 32> text;
  const auto result = std::to_chars(text.begin(), text.end(), value, std::chars_format::general,
                                    std::numeric_limits<Real>::max_digits10);
  return {text.data(), result.ptr - text.data()};
}

}  // namespace qelora::formats
