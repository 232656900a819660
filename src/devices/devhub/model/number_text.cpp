#include "devices/devhub/model/number_text.h"

#include <charconv>
#include <cmath>

namespace qelora::devhub {

std::optional<float> ParseFloat(const QString& text) {
  const QByteArray bytes = text.toUtf8();
  const bool has_plus = bytes.startsWith('+') && !bytes.startsWith("+-");
  float value = 0;
  const auto [end, error] = std::from_chars(bytes.begin() + has_plus, bytes.end(), value);
  return error == std::errc() && end == bytes.end() && std::isfinite(value) ? std::optional(value) : std::nullopt;
}

}  // namespace qelora::devhub
