#include "analysis/common/bounded_edit.h"

#include <algorithm>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "platform/numbers.h"

namespace qelora::analysis {

BoundedEdit::BoundedEdit(const char* name, const char* format, double value, double lowest, double highest)
    : format_(format), lowest_(lowest), highest_(highest) {
  setObjectName(name);
  ShowValue(value);
  activex::ExpectEntry(this);
  connect(this, &QLineEdit::textEdited, this, [this] { value_ = frame::TypedNumber(*this).value_or(shown_); });
}

double BoundedEdit::Value() const {
  return std::min(std::max(value_, lowest_), highest_);
}

void BoundedEdit::ShowValue(double value) {
  value_ = shown_ = value;
  setText(platform::FormatNumber(QString(format_), value).trimmed());
}

void BoundedEdit::SetLimits(double lowest, double highest) {
  lowest_ = lowest;
  highest_ = highest;
}

void BoundedEdit::focusOutEvent(QFocusEvent* event) {
  QLineEdit::focusOutEvent(event);
  if (!isVisible()) return;
  ShowValue(Value());
  emit Left();
}

}  // namespace qelora::analysis
