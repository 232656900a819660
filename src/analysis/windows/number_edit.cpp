#include "analysis/windows/number_edit.h"

#include <QRegularExpression>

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
  return platform::ParseNumber(Digits()).value_or(0);
}

void NumberEdit::ShowValue(double value, const QString& format) {
  format_ = format;
  last_valid_ = value;
  setText(platform::FormatNumber(format, value));
}

void NumberEdit::focusOutEvent(QFocusEvent* event) {
  if (Digits().isEmpty()) ShowValue(last_valid_, format_);
  QLineEdit::focusOutEvent(event);
}

QString NumberEdit::Digits() const {
  const QString unit = format_.section('f', 1).trimmed();
  const QString shown = text().trimmed();
  return shown.endsWith(unit) ? shown.chopped(unit.size()).trimmed() : shown;
}

void NumberEdit::CheckText() {
  static const QRegularExpression kNumber("^[0-9]*[.,]?[0-9]*$");
  const QString digits = Digits();
  if (!kNumber.match(digits).hasMatch()) {
    setText(platform::FormatNumber(restored_format_ ? QString(restored_format_) : format_, last_valid_));
  } else if (!digits.isEmpty()) {
    last_valid_ = Value();
  }
}

}  // namespace qelora::analysis
