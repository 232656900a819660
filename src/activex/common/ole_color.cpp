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

QColor FromOleColor(OleColor color, int alpha) {
  const bool is_system = (color & ~OleColor{0xFF}) == kSystemColorFlag;
  QColor result = is_system ? QPalette().color(RoleOf(static_cast<SystemColor>(color & 0xFF)))
                            : QColor(color & 0xFF, (color >> 8) & 0xFF, (color >> 16) & 0xFF);
  result.setAlpha(alpha);
  return result;
}

OleColor ToOleColor(const QColor& color) {
  return color.red() | color.green() << 8 | color.blue() << 16;
}

OleColor PlainColor(OleColor color) {
  return ToOleColor(FromOleColor(color));
}

}  // namespace qelora::activex
