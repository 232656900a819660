#include "sync/Synchronization/nmea_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <utility>

namespace qelora::synchronization {
namespace {

constexpr std::size_t kLongestSentence = 256;
/// What has not ended by then is noise.
constexpr std::size_t kLongestUnfinished = 1024;
constexpr std::string_view kLineEnd = "\r\n";
constexpr int kLargestField = 1'000'000;

bool HasRightChecksum(std::string_view sentence) {
  constexpr std::size_t kChecksumField = 3;  // "*" and two digits
  if (sentence.size() <= kChecksumField) return false;
  std::uint8_t sum = 0;
  for (const char byte : sentence.substr(1, sentence.size() - 1 - kChecksumField)) sum ^= byte;
  std::uint8_t stated = 0;
  return std::from_chars(sentence.end() - 2, sentence.end(), stated, 16).ptr == sentence.end() && stated == sum;
}

template <typename Value>
Value LeadingValue(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" +"), text.size()));
  Value value = 0;
  std::from_chars(text.begin(), text.end(), value);
  return value;
}

}  // namespace

std::optional<std::string> SentenceFramer::Take(char byte) {
  if (byte == '$' || sentence_.size() >= kLongestUnfinished) sentence_.clear();
  if (byte == '$' || !sentence_.empty()) sentence_ += byte;
  if (!sentence_.ends_with(kLineEnd)) return std::nullopt;
  std::string sentence = std::exchange(sentence_, {});
  sentence.resize(sentence.size() - kLineEnd.size());
  if (!HasRightChecksum(sentence)) return std::nullopt;
  return sentence.substr(0, kLongestSentence);
}

Fields::Fields(std::string_view pattern, std::string_view text) {
  const auto next_of_pattern = [&] {
    const char next = pattern.front();
    pattern.remove_prefix(1);
    return next;
  };
  while (!pattern.empty() && !text.empty()) {
    std::size_t length = 1;
    if (const char literal = next_of_pattern(); literal != '%') {
      if (text.front() != literal) return;
    } else {
      const char kind = next_of_pattern();
      if (kind >= '1' && kind <= '9') {
        length = kind - '0';
        next_of_pattern();
        if (length > text.size()) return;
      } else {
        length = pattern.empty() ? text.size() : std::min(text.find(pattern.front()), text.size());
        if (kind == 'C') length = std::min<std::size_t>(length, 1);
      }
      fields_.push_back(text.substr(0, length));
    }
    text.remove_prefix(length);
  }
}

double Fields::Number(int index) const {
  const auto number = LeadingValue<double>(Text(index));
  return std::isfinite(number) ? number : 0;
}

int Fields::Integer(int index) const {
  return std::clamp(LeadingValue<int>(Text(index)), -kLargestField, kLargestField);
}

}  // namespace qelora::synchronization
