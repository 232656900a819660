#include "formats/one_line.h"

#include <algorithm>

namespace qelora::formats {

QString OneLine(QString text) {
  const auto breaks = [](QChar letter) {
    return letter.category() == QChar::Other_Control || letter == QChar::LineSeparator ||
           letter == QChar::ParagraphSeparator;
  };
  std::ranges::replace_if(text, breaks, QChar(' '));
  return text;
}

}  // namespace qelora::formats
