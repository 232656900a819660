#pragma once

#include <QLineEdit>
#include <optional>
#include <utility>

#include "activex/common/number_entry.h"
#include "platform/numbers.h"

namespace qelora::modalscope {

/// An edit box for a number that is not negative, with its unit. An entry that is none gives way to the last number.
class CheckedEdit : public QLineEdit {
 public:
  /// `format` has one conversion of a number.
  CheckedEdit(const char* name, QString format) : format_(std::move(format)) {
    setObjectName(name);
    activex::ExpectEntry(this, [this](const QString&) { return Typed().has_value(); });
    connect(this, &QLineEdit::textEdited, this, [this] { value_ = Typed().value_or(accepted_); });
    connect(this, &QLineEdit::editingFinished, this, [this] {
      accepted_ = value_;
      if (!Typed()) ShowText(value_);
    });
  }

  /// Exactly what `Show` was given, until the user types a number.
  double value() const { return value_; }

  void Show(double value) { ShowText(accepted_ = value_ = value); }
  void SetFormat(QString format) {
    format_ = std::move(format);
    ShowText(value_);
  }

 private:
  std::optional<double> Typed() const {
    const std::optional<double> number = platform::ParseNumber(platform::WithoutUnit(text(), format_));
    return number && *number >= 0 ? number : std::nullopt;
  }
  void ShowText(double value) { setText(platform::FormatNumber(format_, value)); }

  QString format_;
  double accepted_ = 0;
  double value_ = 0;
};

}  // namespace qelora::modalscope
