#include "activex/levelbar/levelbar_ctrl.h"

#include "activex/levelbar/lamps.h"

namespace qelora::activex {

CLevelbarCtrl::CLevelbarCtrl(QWidget* parent) : QWidget(parent) {}

void CLevelbarCtrl::SetLevel(double level) {
  if (LitLampCount(size(), level) != LitLampCount(size(), level_)) update();
  level_ = level;
}

void CLevelbarCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  PaintLevelBar(painter, rect(), level_, *this);
}

}  // namespace qelora::activex
