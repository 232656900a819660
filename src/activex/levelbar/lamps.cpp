#include "activex/levelbar/lamps.h"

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

int LampCount(QSize bar) {
  return std::max(1, (std::max(bar.width(), bar.height()) - 2 * kRim + kLampGap) / kLampPitch);
}

}  // namespace

int LitLampCount(QSize bar, double level) {
  return level > 0 ? static_cast<int>(std::ceil(std::min(level, 1.0) * LampCount(bar))) : 0;
}

void PaintLevelBar(QPainter& painter, const QRect& bar, double level, const QWidget& owner) {
  painter.save();
  DrawPanel(painter, bar, ColorFor(owner, kDarkGlass));

  painter.translate(bar.topLeft());
  QSize lying = bar.size();
  if (bar.height() > bar.width()) {
    lying.transpose();
    painter.translate(0, bar.height());
    painter.rotate(-90);
  }
  const int count = LampCount(lying);
  const int lit = LitLampCount(lying, level);
  const int start = (lying.width() - count * kLampPitch + kLampGap) / 2;
  for (int lamp = 0; lamp < count; ++lamp) {
    QColor color = ColorFor(owner, LampColor((lamp + 1.0) / count));
    if (lamp >= lit) color.setAlpha(kUnlitAlpha);
    painter.fillRect(start + lamp * kLampPitch, kRim, kLampPitch - kLampGap, lying.height() - 2 * kRim, color);
  }
  painter.restore();
}

}  // namespace qelora::activex
