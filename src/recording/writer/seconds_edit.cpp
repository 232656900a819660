#include "recording/writer/seconds_edit.h"

#include <QLineEdit>
#include <algorithm>

#include "platform/numbers.h"
#include "recording/writer/settings.h"

namespace qelora::writer {

SecondsEdit::SecondsEdit(QWidget* parent) : QAbstractSpinBox(parent) {
  setMinimumWidth(fontMetrics().horizontalAdvance("10000000") + 3 * fontMetrics().height());
  connect(lineEdit(), &QLineEdit::textChanged, this, &SecondsEdit::Changed);
}

double SecondsEdit::Seconds() const {
  return SecondsOf(text());
}

void SecondsEdit::SetText(const QString& text) {
  lineEdit()->setText(text);
}

void SecondsEdit::SetSpinRange(int least_s, int most_s) {
  least_s_ = least_s;
  most_s_ = most_s;
}

void SecondsEdit::stepBy(int steps) {
  TakeBackWhatIsNoNumber();
  SetSeconds(static_cast<int>(std::clamp<double>(Seconds() + steps, least_s_, most_s_)));
}

void SecondsEdit::focusInEvent(QFocusEvent* event) {
  QAbstractSpinBox::focusInEvent(event);
  text_before_typing_ = text();
}

void SecondsEdit::focusOutEvent(QFocusEvent* event) {
  QAbstractSpinBox::focusOutEvent(event);
  TakeBackWhatIsNoNumber();
  emit FocusLost();
}

void SecondsEdit::TakeBackWhatIsNoNumber() {
  if (!platform::ParseNumber(text())) SetText(text_before_typing_);
}

}  // namespace qelora::writer
