#include "formats/number_pairs.h"

#include <algorithm>
#include <cmath>

#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::formats {

std::vector<NumberPair> ReadNumberPairs(const QString& path) {
  constexpr std::size_t kMostPairs = 16;
  const auto is_usable = [](double number) { return std::isfinite(static_cast<float>(number)); };
  std::vector<NumberPair> pairs;
  for (const QString& line : platform::ReadTextLines(path).value_or(QStringList())) {
    if (line.trimmed().isEmpty()) continue;
    const std::vector<double> numbers = platform::LeadingNumbers(line);
    if (pairs.size() == kMostPairs || numbers.size() < 2 || !std::ranges::all_of(numbers, is_usable)) break;
    pairs.emplace_back(numbers[0], numbers[1]);
  }
  return pairs;
}

bool WriteNumberPairs(const QString& path, std::span<const NumberPair> pairs) {
  QString text;
  for (const auto& [first, second] : pairs) {
    text += platform::DecimalText(first) + '\t' + platform::DecimalText(second) + '\n';
  }
  return platform::WriteTextFile(path, text, platform::TextEncoding::kAnsi);
}

}  // namespace qelora::formats
