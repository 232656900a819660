#pragma once

#include <QLineEdit>
#include <utility>

#include "platform/numbers.h"

namespace qelora::modalscope {

/// An edit box for a number that is not negative, with its unit. What can become none gives way to the last number.
class CheckedEdit : public QLineEdit {
 public:
  /// `format` has one conversion of a number.
  CheckedEdit(const char* name, QString format) : format_(std::move(format)) {
    setObjectName(name);
    connect(this, &QLineEdit::textEdited, this, [this](const QString& text) {
      const QString typed = platform::WithoutUnit(text, format_);
      if (typed.startsWith('-') || !platform::IsStartOfNumber(typed)) return ShowText(value_);
      value_ = platform::ParseNumber(typed).value_or(shown_);
    });
  }

  /// Exactly what `Show` was given, until the user types a number.
  double value() const { return value_; }

  void Show(double value) { ShowText(shown_ = value_ = value); }
  void SetFormat(QString format) {
    format_ = std::move(format);
    ShowText(value_);
  }

 private:
  void ShowText(double value) { setText(platform::FormatNumber(format_, value)); }

  QString format_;
  double shown_ = 0;
  double value_ = 0;
};

}  // namespace qelora::modalscope
