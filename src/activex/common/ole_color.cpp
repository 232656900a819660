#include "activex/common/ole_color.h"

#include <QPalette>

namespace qelora::activex {
namespace {

constexpr OleColor kSystemColorFlag = 0x80000000;

enum class SystemColor { kWindow = 5, kWindowText = 8, kHighlight = 13, kButtonText = 18 };

QPalette::ColorRole RoleOf(SystemColor color) {
  switch (color) {
    case SystemColor::kWindow:
      return QPalette::Base;
    case SystemColor::kWindowText:
      return QPalette::Text;
    case SystemColor::kHighlight:
      return QPalette::Highlight;
    case SystemColor::kButtonText:
      return QPalette::ButtonText;
  }
  return QPalette::Window;
}

}  // namespace

QColor FromOleColor(OleColor color) {
  if ((color & ~OleColor{0xFF}) == kSystemColorFlag) {
    return QPalette().color(RoleOf(static_cast<SystemColor>(color & 0xFF)));
  }
  return QColor(color & 0xFF, (color >> 8) & 0xFF, (color >> 16) & 0xFF);
}

OleColor ToOleColor(const QColor& color) {
  return color.red() | color.green() << 8 | color.blue() << 16;
}

}  // namespace qelora::activex
