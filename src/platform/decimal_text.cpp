#include "platform/decimal_text.h"

#include <array>
#include <charconv>
#include <cmath>

namespace qelora::platform {

void AppendDecimal(std::string& text, double value) {
  constexpr int kDigits = 6;
  constexpr std::size_t kLongestDouble = 340;
  if (std::isnan(value)) {
    text += "nan";
    return;
  }
  const double size = std::abs(value);
  int decimals = size > 0 && size < 0.1 ? kDigits - 1 - static_cast<int>(std::floor(std::log10(size))) : kDigits;
  std::array<char, kLongestDouble> digits;
  char* end = std::to_chars(digits.begin(), digits.end(), value, std::chars_format::fixed, decimals).ptr;
  for (; decimals > kDigits && end[-1] == '0'; --decimals) --end;
  text.append(digits.data(), end);
}

QString DecimalText(double value) {
  std::string text;
  AppendDecimal(text, value);
  return QString::fromStdString(text);
}

}  // namespace qelora::platform
