#pragma once

#include <QWidget>
#include <type_traits>

namespace qelora::activex {

/// The body of most property setters: stores `value`, and repaints `widget` if that changed anything.
template <typename T>
void SetAndRepaint(QWidget& widget, T& property, const std::type_identity_t<T>& value) {
  if (property == value) return;
  property = value;
  widget.update();
}

}  // namespace qelora::activex
