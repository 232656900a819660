#pragma once

#include <QDoubleSpinBox>
#include <QSpinBox>
#include <cmath>
#include <optional>
#include <type_traits>

#include "platform/numbers.h"

namespace qelora::frame {

/// A number box that reads what is typed as every other box of the suite does. The entry counts when it ends, by Enter
/// or by leaving the box. One that is no number, or none that the box can hold, leaves the earlier number.
template <typename Box>
class SpinBox : public Box {
 public:
  using Value = std::remove_cvref_t<decltype(std::declval<Box>().value())>;

  SpinBox() { this->setKeyboardTracking(false); }

 protected:
  QValidator::State validate(QString& text, int&) const override {
    return Typed(text) ? QValidator::Acceptable : QValidator::Intermediate;
  }
  Value valueFromText(const QString& text) const override { return Typed(text).value_or(this->value()); }
  /// Qt's own would take a comma for a mark between thousands.
  void fixup(QString&) const override {}

 private:
  std::optional<Value> Typed(const QString& text) const {
    const std::optional<double> number = platform::ParseNumber(text);
    const bool fits = number && *number >= this->minimum() && *number <= this->maximum() &&
                      (std::is_floating_point_v<Value> || *number == std::trunc(*number));
    return fits ? std::optional(static_cast<Value>(*number)) : std::nullopt;
  }
};

}  // namespace qelora::frame
