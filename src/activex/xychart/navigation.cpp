#include "activex/xychart/navigation.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/scale_step.h"
#include "activex/xychart/cursor.h"

namespace qelora::xychart {
namespace {

using chart::ScaleStep;
using chart::Zone;

// This chart's own steps; the others are those of all charts.
constexpr double kClickScroll = 1.0 / 8;
constexpr double kClickZoomOut = 1.2;
constexpr double kWheelZoomOut = 1.02;

constexpr double kCameraStep = 0.05;
constexpr double kFarthestCamera = 10;
constexpr double kPixelsPerDegree = 7;

/// An axis of a 2-D plane with its length on the screen.
struct Side {
  Axis& axis;
  int pixels;
};

Side SideOf(Model& model, bool horizontal) {
  if (horizontal) return {model.axes[model.plane().horizontal], model.plot.width()};
  return {model.axes[model.plane().vertical], model.plot.height()};
}

void Scroll(Model& model, ScaleStep step) {
  const double share = step.fine ? step.Share() : std::copysign(kClickScroll, step.Share());
  SideOf(model, step.IsOnX()).axis.Scroll(share);
}

double ZoomFactor(ScaleStep step) {
  if (step.forwards) return step.Factor();
  return step.fine ? kWheelZoomOut : kClickZoomOut;
}

/// A click zooms in as far as the smallest span; every other step keeps the axis inside its limits instead.
void Zoom(Model& model, ScaleStep step) {
  const auto may_zoom = [&](const Axis& axis) { return !step.forwards || axis.span > model.min_span; };
  const Side side = SideOf(model, step.IsOnX());
  if (!may_zoom(side.axis)) return;
  side.axis.Resize(side.axis.span * ZoomFactor(step));
  if (step.forwards && !step.fine) {
    side.axis.span = std::max(side.axis.span, model.min_span);
  } else {
    side.axis.KeepInsideLimits();
  }

  const Side other = SideOf(model, !step.IsOnX());
  if (!model.IsSquare() || !model.plane().IsFigure() || !may_zoom(other.axis)) return;
  const double wanted = double{side.axis.span} / side.pixels * other.pixels;
  other.axis.Resize(wanted);
  other.axis.KeepInsideLimits();
  // At its limit the one axis holds the other.
  if (other.axis.span < wanted) side.axis.Resize(double{other.axis.span} / other.pixels * side.pixels);
}

void Apply(Model& model, ScaleStep step) {
  step.IsZoom() ? Zoom(model, step) : Scroll(model, step);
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
  if (zone == Zone::kAutoScale) {
    if (model.plane().IsTimePlot()) return model.FitVisibleTime();
    if (model.points.count() > 0) model.AutoScale();
  } else if (const auto step = chart::ClickStep(zone); step && !model.plane().Is3D()) {
    Apply(model, *step);
  }
}

void Wheel(Model& model, Zone zone, bool forwards) {
  const int direction = forwards ? 1 : -1;
  if (model.plane().Is3D()) {
    double& distance = model.camera.distance;
    distance = std::max<double>(std::min(distance + direction * kCameraStep, kFarthestCamera), model.min_span);
    return;
  }
  if (zone == Zone::kPlot) StepCursor(model, direction);
  if (const auto step = chart::WheelStep(zone, forwards)) Apply(model, *step);
}

void Turn(Camera& camera, QPoint drag, Qt::MouseButtons buttons) {
  if (buttons & Qt::LeftButton) {
    TurnBy(camera.about_y_deg, -drag.x());
    TurnBy(camera.about_x_deg, -drag.y());
  }
  if (buttons & Qt::RightButton) TurnBy(camera.about_z_deg, drag.x());
}

}  // namespace qelora::xychart
