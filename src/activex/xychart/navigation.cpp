#include "activex/xychart/navigation.h"

#include <algorithm>
#include <cmath>

#include "activex/xychart/cursor.h"

namespace qelora::xychart {
namespace {

using chart::Zone;

constexpr double kClickScroll = 1.0 / 8;
constexpr double kWheelScroll = 0.01;
constexpr double kCameraStep = 0.05;
constexpr double kFarthestCamera = 10;
constexpr double kPixelsPerDegree = 7;

/// A click zooms in as far as the smallest span; every other step keeps the axis inside its limits instead.
struct ZoomStep {
  double factor;
  bool obeys_limits = true;
};

constexpr ZoomStep kClickZoomIn{.factor = 0.8, .obeys_limits = false};
constexpr ZoomStep kClickZoomOut{1.2};
constexpr ZoomStep kWheelZoomIn{0.98};
constexpr ZoomStep kWheelZoomOut{1.02};

/// An axis of a 2-D plane with its length on the screen.
struct Side {
  Axis& axis;
  int pixels;
};

Side SideOf(Model& model, Qt::Orientation orientation) {
  if (orientation == Qt::Horizontal) return {model.axes[model.plane().horizontal], model.plot.width()};
  return {model.axes[model.plane().vertical], model.plot.height()};
}

void Scroll(Model& model, Qt::Orientation orientation, double share) {
  SideOf(model, orientation).axis.Scroll(share);
}

void Zoom(Model& model, Qt::Orientation orientation, ZoomStep step) {
  const auto may_zoom = [&](const Axis& axis) { return step.factor > 1 || axis.span > model.min_span; };
  const Side side = SideOf(model, orientation);
  if (!may_zoom(side.axis)) return;
  side.axis.Resize(side.axis.span * step.factor);
  if (step.obeys_limits) {
    side.axis.KeepInsideLimits();
  } else {
    side.axis.span = std::max(side.axis.span, model.min_span);
  }

  const Side other = SideOf(model, orientation == Qt::Horizontal ? Qt::Vertical : Qt::Horizontal);
  if (!model.is_square || !model.plane().IsFigure() || !may_zoom(other.axis)) return;
  other.axis.Resize(double{side.axis.span} / side.pixels * other.pixels);
  other.axis.KeepInsideLimits();
}

void TurnBy(double& angle_deg, int pixels) {
  constexpr double kFullTurn = 360;
  angle_deg += pixels / kPixelsPerDegree;
  angle_deg -= kFullTurn * std::floor(angle_deg / kFullTurn);
}

}  // namespace

Zone ZoneAt(const Model& model, QPoint position) {
  if (position.y() < kLabelBand) return Zone::kPlot;
  return chart::ZoneAt({QPoint(model.plot.left(), kLabelBand), model.plot.size()}, position);
}

void Click(Model& model, Zone zone) {
  if (model.plane().Is3D() && zone != Zone::kAutoScale) return;
  switch (zone) {
    case Zone::kScrollUp:
      return Scroll(model, Qt::Vertical, kClickScroll);
    case Zone::kZoomInY:
      return Zoom(model, Qt::Vertical, kClickZoomIn);
    case Zone::kZoomOutY:
      return Zoom(model, Qt::Vertical, kClickZoomOut);
    case Zone::kScrollDown:
      return Scroll(model, Qt::Vertical, -kClickScroll);
    case Zone::kScrollLeft:
      return Scroll(model, Qt::Horizontal, -kClickScroll);
    case Zone::kZoomOutX:
      return Zoom(model, Qt::Horizontal, kClickZoomOut);
    case Zone::kZoomInX:
      return Zoom(model, Qt::Horizontal, kClickZoomIn);
    case Zone::kScrollRight:
      return Scroll(model, Qt::Horizontal, kClickScroll);
    case Zone::kAutoScale:
      if (model.plane().IsTimePlot()) return model.FitVisibleTime();
      if (model.points.count() > 0) model.AutoScale();
      return;
    case Zone::kPlot:
    case Zone::kNone:
      return;
  }
}

void Wheel(Model& model, Zone zone, bool forwards) {
  const int direction = forwards ? 1 : -1;
  if (model.plane().Is3D()) {
    double& distance = model.camera.distance;
    distance = std::max<double>(std::min(distance + direction * kCameraStep, kFarthestCamera), model.min_span);
    return;
  }
  const ZoomStep step = forwards ? kWheelZoomIn : kWheelZoomOut;
  if (zone == Zone::kPlot) StepCursor(model, direction);
  if (zone == Zone::kScrollUp || zone == Zone::kScrollDown) Scroll(model, Qt::Vertical, direction * kWheelScroll);
  if (zone == Zone::kScrollLeft || zone == Zone::kScrollRight) Scroll(model, Qt::Horizontal, direction * kWheelScroll);
  if (zone == Zone::kZoomInY || zone == Zone::kZoomOutY) Zoom(model, Qt::Vertical, step);
  if (zone == Zone::kZoomInX || zone == Zone::kZoomOutX) Zoom(model, Qt::Horizontal, step);
}

void Turn(Camera& camera, QPoint drag, Qt::MouseButtons buttons) {
  if (buttons & Qt::LeftButton) {
    TurnBy(camera.about_y_deg, -drag.x());
    TurnBy(camera.about_x_deg, -drag.y());
  }
  if (buttons & Qt::RightButton) TurnBy(camera.about_z_deg, drag.x());
}

}  // namespace qelora::xychart
