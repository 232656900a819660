#include "formats/one_line.h"

#include <algorithm>

namespace qelora::formats {

QString OneLine(QString text) {
  const auto is_within = [](QChar letter, char16_t first, char16_t last) { return letter >= first && letter <= last; };
  const auto disturbs = [=](QChar letter) {
    // The separators of lines and paragraphs, embeddings and overrides; isolates; marks from right to left.
    return letter.category() == QChar::Other_Control || is_within(letter, 0x2028, 0x202E) ||
           is_within(letter, 0x2066, 0x2069) || letter == QChar(0x200F) || letter == QChar(0x061C);
  };
  std::ranges::replace_if(text, disturbs, QChar(' '));
  return text;
}

}  // namespace qelora::formats
