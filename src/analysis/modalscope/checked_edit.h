#pragma once

#include <QLineEdit>
#include <QRegularExpression>
#include <utility>

#include "frame/controls.h"
#include "platform/numbers.h"

namespace qelora::modalscope {

/// An edit box for a number. A typed text that its pattern refuses gives way to the last number that it accepted.
class CheckedEdit : public QLineEdit {
 public:
  /// `format` has one conversion of a number.
  CheckedEdit(const char* name, const QString& pattern, QString format)
      : pattern_(QRegularExpression::anchoredPattern(pattern)), format_(std::move(format)) {
    setObjectName(name);
    connect(this, &QLineEdit::textEdited, this, [this](const QString& text) {
      if (!pattern_.match(text.trimmed()).hasMatch()) return Show(value_);
      value_ = frame::TypedNumber(*this).value_or(0);
    });
  }

  /// Exactly what `Show` was given, until the user types.
  double value() const { return value_; }

  void Show(double value) {
    value_ = value;
    setText(platform::FormatNumber(format_, value));
  }
  void SetFormat(QString format) {
    format_ = std::move(format);
    Show(value_);
  }

 private:
  const QRegularExpression pattern_;
  QString format_;
  double value_ = 0;
};

}  // namespace qelora::modalscope
