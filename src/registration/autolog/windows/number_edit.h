#pragma once

#include <QLineEdit>
#include <functional>

#include "activex/common/number_entry.h"
#include "frame/value_format.h"
#include "platform/numbers.h"

namespace qelora::autolog {

/// A box for a number, which is held to its limits when the box is left.
class NumberEdit : public QLineEdit {
  Q_OBJECT

 public:
  using Limit = std::function<double(double)>;

  NumberEdit(const QString& name, Limit limit) : limit_(std::move(limit)) {
    setObjectName(name);
    activex::ExpectEntry(this);
    connect(this, &QLineEdit::editingFinished, this, &NumberEdit::ApplyLimit);
  }

  /// The one before the user's typing, when that is no number. What the box itself shows may be rounded.
  double Value() const { return text() == shown_ ? value_ : platform::ParseNumber(text()).value_or(value_); }
  void SetValue(double value) { Show(value, frame::FormatByMagnitude(value, {1000, 1, 7, true})); }
  void Show(double value, const QString& text) {
    value_ = value;
    shown_ = text;
    setText(text);
  }
  void ApplyLimit() { SetValue(limit_(Value())); }

 private:
  const Limit limit_;
  double value_ = 0;
  QString shown_;
};

}  // namespace qelora::autolog
