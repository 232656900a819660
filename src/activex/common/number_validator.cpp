#include "activex/common/number_validator.h"

#include <algorithm>

#include "platform/numbers.h"

namespace qelora::activex {

QValidator::State NumberValidator::validate(QString& text, int& cursor) const {
  if (sign_ == Sign::kPositive && text.trimmed().startsWith('-')) return Invalid;
  if (platform::IsStartOfNumber(text)) return Acceptable;
  // A copied number often brings a blank or a line end with it.
  const QString trimmed = text.trimmed();
  if (trimmed.isEmpty() || !platform::IsStartOfNumber(trimmed)) return Invalid;
  text = trimmed;
  cursor = std::min<int>(cursor, text.size());
  return Acceptable;
}

}  // namespace qelora::activex
