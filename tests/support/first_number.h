#pragma once

#include <QRegularExpression>
#include <optional>

#include "platform/numbers.h"

namespace qelora::test {

/// Of a read-out's text; empty when it has none.
inline std::optional<double> FirstNumberIn(const QString& text) {
  static const QRegularExpression number(R"(-?\d+([.,]\d+)?([eE][-+]?\d+)?)");
  return platform::ParseNumber(number.match(text).captured());
}

}  // namespace qelora::test
