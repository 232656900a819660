#include "activex/levelbar/levelbar_ctrl.h"

#include <algorithm>
#include <cmath>

#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr double kCautionLevel = 0.7;
constexpr double kDangerLevel = 0.9;
constexpr int kRim = 3;
constexpr int kLampPitch = 4;
constexpr int kLampGap = 1;
constexpr int kUnlitAlpha = 44;

QColor LampColor(double level) {
  return level > kDangerLevel ? kDanger : level > kCautionLevel ? kCaution : kSafe;
}

}  // namespace

CLevelbarCtrl::CLevelbarCtrl(QWidget* parent) : QWidget(parent) {}

void CLevelbarCtrl::SetLevel(double level) {
  const int lit_before = LitLampCount();
  level_ = level;
  if (LitLampCount() != lit_before) update();
}

int CLevelbarCtrl::LampCount() const {
  return std::max(1, (std::max(width(), height()) - 2 * kRim + kLampGap) / kLampPitch);
}

int CLevelbarCtrl::LitLampCount() const {
  return level_ > 0 ? static_cast<int>(std::ceil(std::min(level_, 1.0) * LampCount())) : 0;
}

void CLevelbarCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  DrawPanel(painter, rect(), ColorFor(*this, kDarkGlass));

  QSize lying = size();
  if (height() > width()) {
    lying.transpose();
    painter.translate(0, height());
    painter.rotate(-90);
  }
  const int count = LampCount();
  const int lit = LitLampCount();
  const int start = (lying.width() - count * kLampPitch + kLampGap) / 2;
  for (int lamp = 0; lamp < count; ++lamp) {
    QColor color = ColorFor(*this, LampColor((lamp + 1.0) / count));
    if (lamp >= lit) color.setAlpha(kUnlitAlpha);
    painter.fillRect(start + lamp * kLampPitch, kRim, kLampPitch - kLampGap, lying.height() - 2 * kRim, color);
  }
}

}  // namespace qelora::activex
