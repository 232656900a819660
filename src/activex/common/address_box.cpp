#include "activex/common/address_box.h"

#include <QFocusEvent>
#include <QRegularExpression>
#include <QValidator>
#include <algorithm>
#include <utility>

namespace qelora::activex {
namespace {

constexpr int kAddressNumbers = 4;

bool FitsAByte(const QString& digits) {
  return digits.size() <= 3 && digits.toInt() <= 255;
}

class AddressValidator : public QValidator {
 public:
  using QValidator::QValidator;

  State validate(QString& text, int& cursor) const override {
    static const QRegularExpression digits_and_dots("^[0-9.]*$");
    text.replace(',', '.').replace(' ', '.');
    if (!digits_and_dots.match(text).hasMatch()) return Invalid;
    if (cursor == text.size() && !FitsAByte(text.section('.', -1))) text.insert(cursor++ - 1, '.');

    const QStringList numbers = text.split('.');
    if (numbers.size() > kAddressNumbers || !std::ranges::all_of(numbers, FitsAByte)) return Invalid;
    return numbers.size() == kAddressNumbers && !numbers.contains(QString()) ? Acceptable : Intermediate;
  }
};

}  // namespace

AddressBox::AddressBox(QWidget* parent) : QLineEdit(parent) {
  setValidator(new AddressValidator(this));
  setAlignment(Qt::AlignCenter);
  setPlaceholderText(".      .      .");
}

std::optional<std::uint32_t> AddressBox::Address() const {
  return hasAcceptableInput() ? std::optional(AddressOrZeros()) : std::nullopt;
}

std::uint32_t AddressBox::AddressOrZeros() const {
  std::uint32_t address = 0;
  for (int i = 0; i < kAddressNumbers; ++i) address = address << 8 | (text().section('.', i, i).toUInt() & 0xFF);
  return address;
}

void AddressBox::SetAddress(std::uint32_t address) {
  setText(QString::asprintf("%u.%u.%u.%u", address >> 24, address >> 16 & 0xFF, address >> 8 & 0xFF, address & 0xFF));
}

QSize AddressBox::sizeHint() const {
  return {fontMetrics().horizontalAdvance("0255.255.255.2550"), QLineEdit::sizeHint().height()};
}

void AddressBox::focusInEvent(QFocusEvent* event) {
  QLineEdit::focusInEvent(event);
  is_entered_by_click_ = event->reason() == Qt::MouseFocusReason;
}

void AddressBox::mouseReleaseEvent(QMouseEvent* event) {
  QLineEdit::mouseReleaseEvent(event);
  if (std::exchange(is_entered_by_click_, false) && !hasSelectedText()) selectAll();
}

}  // namespace qelora::activex
