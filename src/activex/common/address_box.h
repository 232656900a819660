#pragma once

#include <QLineEdit>
#include <cstdint>
#include <optional>

namespace qelora::activex {

/// An entry box for an IPv4 address. It takes only what can still become one: four numbers up to 255 between dots.
/// A comma or a blank types the dot, and a digit that the number has no room for begins the next one. The click that
/// enters the box selects the address, as the Tab key does, so that typing replaces it.
class AddressBox : public QLineEdit {
 public:
  explicit AddressBox(QWidget* parent = nullptr);

  /// The first number is the highest byte. Empty until all four are there.
  std::optional<std::uint32_t> Address() const;
  /// The same with 0 for each number that is missing.
  std::uint32_t AddressOrZeros() const;
  void SetAddress(std::uint32_t address);

  QSize sizeHint() const override;
  QSize minimumSizeHint() const override { return sizeHint(); }

 protected:
  void focusInEvent(QFocusEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

 private:
  bool is_entered_by_click_ = false;
};

}  // namespace qelora::activex
