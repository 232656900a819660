#include "platform/decimal_text.h"

#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>

namespace qelora::platform {
namespace {

/// With six decimals, as `to_chars` writes it, in a fraction of the time. A float times a million is exact in double
/// precision, so that it is rounded only once.
char* WriteQuickly(char* to, char* end, float value) {
  constexpr std::int64_t kMillion = 1'000'000;
  const std::int64_t millionths = std::llrint(std::abs(double{value}) * kMillion);
  if (value < 0) *to++ = '-';
  to = std::to_chars(to, end, millionths / kMillion).ptr;
  char* const point = to;
  to = std::to_chars(to, end, kMillion + millionths % kMillion).ptr;
  *point = '.';  // in place of the million's own digit
  return to;
}

}  // namespace

void AppendDecimal(std::string& text, double value) {
  constexpr int kDigits = 6;
  constexpr std::size_t kLongestDouble = 340;
  if (std::isnan(value)) {
    text += "nan";
    return;
  }
  constexpr double kLargestQuick = 1e12;
  const double size = std::abs(value);
  int decimals = size > 0 && size < 0.1 ? kDigits - 1 - static_cast<int>(std::floor(std::log10(size))) : kDigits;
  std::array<char, kLongestDouble> digits;
  if (size >= 0.1 && size < kLargestQuick && static_cast<float>(value) == value) {
    text.append(digits.data(), WriteQuickly(digits.begin(), digits.end(), static_cast<float>(value)) - digits.data());
    return;
  }
  char* end = std::to_chars(digits.begin(), digits.end(), value, std::chars_format::fixed, decimals).ptr;
  for (; decimals > kDigits && end[-1] == '0'; --decimals) --end;
  text.append(digits.data(), end - digits.data());
}

QString DecimalText(double value) {
  std::string text;
  AppendDecimal(text, value);
  return QString::fromStdString(text);
}

}  // namespace qelora::platform
