#include "devices/devhub/model/number_text.h"

#include <cmath>

#include "platform/numbers.h"

namespace qelora::devhub {

std::optional<float> ParseFloat(const QString& text) {
  const auto value = static_cast<float>(platform::ParseNumber(text).value_or(NAN));
  return std::isfinite(value) ? std::optional(value) : std::nullopt;
}

}  // namespace qelora::devhub
