#include "activex/entrybox/entrybox_ctrl.h"

#include <QKeyEvent>
#include <QRegularExpression>
#include <cmath>

#include "activex/common/look.h"
#include "activex/common/number_entry.h"
#include "platform/numbers.h"

namespace qelora::activex {
namespace {

/// Hosts keep their settings as float; more digits would only show its rounding.
constexpr int kShownDigits = 7;
constexpr int kPadding = 5;

int DecimalsOf(const QString& number) {
  const qsizetype point = number.indexOf(QRegularExpression("[.,]"));
  return point < 0 ? 0 : static_cast<int>(number.size() - point - 1);
}

/// Plain digits without an exponent, which the user could not edit.
QString NumberText(double value) {
  const double rounded = std::abs(value) < 1e7 ? QString::number(value, 'g', kShownDigits).toDouble() : value;
  return QString::number(rounded, 'f', QLocale::FloatingPointShortest);
}

}  // namespace

CEntryboxCtrl::CEntryboxCtrl(QWidget* parent) : QLineEdit(parent) {
  setFrame(false);
  setAlignment(Qt::AlignRight | Qt::AlignVCenter);
  QFont digits = ReadoutFont();
  digits.setPixelSize(14);
  setFont(digits);
  QPalette colors = palette();
  colors.setColor(QPalette::Base, Qt::transparent);
  colors.setColor(QPalette::Text, kInk);
  colors.setColor(QPalette::Disabled, QPalette::Text, Disabled(kInk));
  setPalette(colors);
  SetCaption({});
  ShowValue();
  ExpectEntry(this);
  connect(this, &QLineEdit::textEdited, this, &CEntryboxCtrl::TakeTypedText);
}

void CEntryboxCtrl::SetValue(double value) {
  if (!std::isfinite(value) || value == value_) return;
  value_ = committed_value_ = value;
  ShowValue();
}

void CEntryboxCtrl::SetCaption(const QString& caption) {
  caption_ = caption;
  setTextMargins(kPadding + QFontMetrics(ScaleFont()).horizontalAdvance(caption), 0, kBevelWidth, 0);
}

QSize CEntryboxCtrl::sizeHint() const {
  return {textMargins().left() + fontMetrics().horizontalAdvance("-00000.00") + 2 * kPadding, 24};
}

void CEntryboxCtrl::paintEvent(QPaintEvent* event) {
  {
    QPainter painter(this);
    DrawPanel(painter, rect(), ColorFor(*this, Qt::white));
    if (hasFocus()) DrawFocusFrame(painter, rect());
    painter.setFont(ScaleFont());
    painter.setPen(ColorFor(*this, kMutedInk));
    painter.drawText(rect().adjusted(kPadding, 0, 0, 0), Qt::AlignLeft | Qt::AlignVCenter, caption_);
  }
  QLineEdit::paintEvent(event);
}

void CEntryboxCtrl::keyPressEvent(QKeyEvent* event) {
  const int key = event->key();
  if (key == Qt::Key_Up || key == Qt::Key_Down) {
    Step(key == Qt::Key_Up ? 1 : -1);
  } else if (key == Qt::Key_Return || key == Qt::Key_Enter) {
    Commit();  // The key ends here: it must not press the dialog's default button.
  } else if (key == Qt::Key_Escape && isModified()) {
    TakeUserValue(committed_value_);
    ShowValue();
  } else {
    QLineEdit::keyPressEvent(event);
  }
}

void CEntryboxCtrl::wheelEvent(QWheelEvent* event) {
  if (const int notches = wheel_.Take(*event)) Step(notches);
}

void CEntryboxCtrl::focusOutEvent(QFocusEvent* event) {
  if (isModified()) Commit();
  QLineEdit::focusOutEvent(event);
}

void CEntryboxCtrl::TakeTypedText() {
  TakeUserValue(platform::ParseNumber(text()).value_or(committed_value_));
}

void CEntryboxCtrl::TakeUserValue(double value) {
  if (value == value_) return;
  value_ = value;
  emit ValueChanged(value);
}

void CEntryboxCtrl::Step(int steps) {
  if (!platform::ParseNumber(text())) ShowValue();
  // The text keeps its decimals, so that 0.9, 1.0, 1.1 goes on in tenths.
  const int decimals = DecimalsOf(text());
  const double scale = std::pow(10.0, decimals);
  setText(QString::number((std::round(value_ * scale) + steps) / scale, 'f', decimals));
  TakeTypedText();
  committed_value_ = value_;
  emit ValueCommitted();
}

void CEntryboxCtrl::Commit() {
  committed_value_ = value_;
  ShowValue();
  emit ValueCommitted();
}

void CEntryboxCtrl::ShowValue() {
  setText(NumberText(value_));
}

}  // namespace qelora::activex
