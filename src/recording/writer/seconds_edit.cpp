#include "recording/writer/seconds_edit.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <algorithm>

#include "platform/numbers.h"
#include "recording/writer/settings.h"

namespace qelora::writer {

SecondsEdit::SecondsEdit(QWidget* parent) : QAbstractSpinBox(parent) {
  setMinimumWidth(fontMetrics().horizontalAdvance("10000000") + 3 * fontMetrics().height());
  connect(lineEdit(), &QLineEdit::textChanged, this, &SecondsEdit::Changed);
}

QString SecondsEdit::Number() const {
  return text().isEmpty() || platform::ParseNumber(text()) ? text() : last_number_;
}

double SecondsEdit::Seconds() const {
  return SecondsOf(Number());
}

void SecondsEdit::SetText(const QString& text) {
  if (platform::ParseNumber(text)) last_number_ = text;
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

QValidator::State SecondsEdit::validate(QString& text, int&) const {
  return platform::ParseNumber(text) ? QValidator::Acceptable : QValidator::Intermediate;
}

void SecondsEdit::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return event->ignore();
  QAbstractSpinBox::keyPressEvent(event);
}

void SecondsEdit::focusInEvent(QFocusEvent* event) {
  QAbstractSpinBox::focusInEvent(event);
  if (platform::ParseNumber(text())) last_number_ = text();
}

void SecondsEdit::focusOutEvent(QFocusEvent* event) {
  QAbstractSpinBox::focusOutEvent(event);
  TakeBackWhatIsNoNumber();
  emit FocusLost();
}

void SecondsEdit::TakeBackWhatIsNoNumber() {
  if (!platform::ParseNumber(text())) SetText(last_number_);
}

}  // namespace qelora::writer
