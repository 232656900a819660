#include "activex/colorbar/colorbar_ctrl.h"

#include <QMouseEvent>

#include "activex/chart/property_exchange.h"

namespace qelora::colorbar {
namespace {

using chart::Zone;

void Exchange(auto& scale, auto& exchange) {
  exchange("Mathly", scale.bottom);
  exchange("Mathdy", scale.span);
  exchange("Black", scale.grey);
  exchange("ClrFon", scale.background);
  exchange("ClrGrd", scale.ticks);
  exchange("ClrDig", scale.digits);
}

}  // namespace

CColorbarCtrl::CColorbarCtrl(QWidget* parent) : ChartWidget(parent) {
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
  scale_.background = activex::PlainColor(activex::kButtonFace);
  scale_.ticks = scale_.digits = scale_.background ^ 0xFF80FF;
}

int CColorbarCtrl::Redraw() {
  update();
  return 0;
}

QVariantMap CColorbarCtrl::SaveProperties() const {
  chart::PropertySaver save;
  Exchange(scale_, save);
  return save.stored;
}

void CColorbarCtrl::LoadProperties(const QVariantMap& stored) {
  const chart::PropertyLoader load{stored};
  Exchange(scale_, load);
  update();
}

void CColorbarCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  DrawScale(painter, scale_, size());
}

void CColorbarCtrl::mousePressEvent(QMouseEvent* event) {
  const Zone zone = TrackZone(*event);
  if (event->button() == Qt::RightButton) auto_color_ = 0;
  if (event->button() == Qt::LeftButton && zone != Zone::kNone) {
    auto_color_ = zone == Zone::kAutoScale ? 1 : 0;
    if (const auto step = chart::ClickStep(zone)) scale_.Apply(*step);
    update();
  }
  ChartWidget::mousePressEvent(event);
}

void CColorbarCtrl::mouseDoubleClickEvent(QMouseEvent* event) {
  mousePressEvent(event);  // Of quick clicks every second one arrives here, and is a step like the others.
}

void CColorbarCtrl::mouseMoveEvent(QMouseEvent* event) {
  TrackZone(*event);
}

void CColorbarCtrl::wheelEvent(QWheelEvent* event) {
  const int notches = wheel_.Take(*event);
  if (notches == 0) return;
  if (const auto step = chart::WheelStep(TrackZone(*event), notches > 0)) {
    for (int i = 0; i < std::abs(notches); ++i) scale_.Apply(*step);
  }
  update();
  emit MouseWheel();
}

Zone CColorbarCtrl::TrackZone(const QSinglePointEvent& event) {
  const Zone zone = ZoneAt(size(), event.position().toPoint().y());
  ShowZone(zone);
  return zone;
}

}  // namespace qelora::colorbar
