#include "analysis/windows/number_edit.h"

#include "platform/numbers.h"

namespace qelora::analysis {

NumberEdit::NumberEdit(const QString& name, const char* restored_format) : restored_format_(restored_format) {
  constexpr int kMostCharacters = 30;
  setObjectName(name);
  setMaxLength(kMostCharacters);
  setAlignment(Qt::AlignRight);
  setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);  // The buttons decide the column's width.
  connect(this, &QLineEdit::textEdited, this, &NumberEdit::CheckText);
}

double NumberEdit::Value() const {
  return platform::ParseNumber(Digits()).value_or(shown_);
}

void NumberEdit::ShowValue(double value, const QString& format) {
  format_ = format;
  last_valid_ = shown_ = value;
  setText(platform::FormatNumber(format, value));
}

void NumberEdit::focusOutEvent(QFocusEvent* event) {
  if (!platform::ParseNumber(Digits())) ShowValue(shown_, format_);
  QLineEdit::focusOutEvent(event);
}

QString NumberEdit::Digits() const {
  return platform::WithoutUnit(text(), format_);
}

void NumberEdit::CheckText() {
  const QString digits = Digits();
  if (digits.startsWith('-') || !platform::IsStartOfNumber(digits)) {
    setText(platform::FormatNumber(restored_format_ ? QString(restored_format_) : format_, last_valid_));
  } else if (const auto typed = platform::ParseNumber(digits)) {
    last_valid_ = *typed;
  }
}

}  // namespace qelora::analysis
