#include "activex/glchart/interaction.h"

#include <chrono>
#include <cstdlib>

#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/cursor.h"
#include "activex/glchart/model/tool_tips.h"
#include "activex/glchart/model/x_window.h"
#include "activex/glchart/model/y_window.h"

namespace qelora::glchart {
namespace {

using chart::Zone;
using namespace std::chrono_literals;

constexpr int kZoomStepsPerNotch = 20;
constexpr auto kZoomTick = 20ms;

}  // namespace

Interaction::Interaction(ChartModel& model, std::function<void()> changed)
    : model_(model), changed_(std::move(changed)) {
  zoom_timer_.callOnTimeout([this] { ContinueZoomAnimation(); });
}

Zone Interaction::ZoneAt(QPoint position) const {
  const QRect plot = PlotArea(model_.block);
  const Zone zone = chart::ZoneAt(plot, position);
  return zone == Zone::kPlot && position.x() >= plot.right() ? Zone::kNone : zone;
}

void Interaction::Press(QPoint position) {
  pressed_zone_ = ZoneAt(position);
  if (pressed_zone_ != Zone::kPlot || ToggleToolTip(position)) return;
  chase_.Start(position.x(), model_.block.PointCount);
}

void Interaction::Drag(QPoint position) {
  if (ZoneAt(position) == Zone::kPlot) {
    chase_.MoveTo(position.x());
  } else {
    chase_.Stop();
  }
}

void Interaction::Release(QPoint position) {
  chase_.Stop();
  const Zone zone = chart::ClickedZone(pressed_zone_, ZoneAt(position));
  if (const auto step = chart::ClickStep(zone)) Apply(*step);
  if (zone == Zone::kAutoScale) {
    FitY(model_, HiddenFirstCurve::kCountsAsZero);
    changed_();
  }
}

bool Interaction::ToggleToolTip(QPoint position) {
  ToolTip* tip = ToolTipAt(model_, position);
  if (!tip) return false;
  tip->open = !tip->open;
  changed_();
  return true;
}

void Interaction::TurnWheel(QPoint position, bool forward) {
  const Zone zone = ZoneAt(position);
  if (zone == Zone::kPlot) MoveCursor(forward ? 1 : -1);
  if (const auto step = chart::WheelStep(zone, forward)) Apply(*step);
}

void Interaction::Apply(chart::ScaleStep step) {
  if (!step.IsZoom()) {
    step.IsOnX() ? ScrollX(model_, step.Share()) : ScrollY(model_, step.Share());
  } else if (step.IsOnX()) {
    step.fine ? XZoomStep(model_, step.forwards) : ZoomXByClick(model_, step.forwards);
  } else {
    ZoomY(model_, step.Factor());
  }
  changed_();
}

void Interaction::StartZoomAnimation(bool zoom_in) {
  zoom_steps_left_ += zoom_in ? kZoomStepsPerNotch : -kZoomStepsPerNotch;
  zoom_timer_.start(kZoomTick);
  ContinueZoomAnimation();
}

void Interaction::ContinueZoomAnimation() {
  // Notches in quick succession zoom faster.
  const bool zoom_in = zoom_steps_left_ > 0;
  const int notches = (std::abs(zoom_steps_left_) + kZoomStepsPerNotch - 1) / kZoomStepsPerNotch;
  for (int i = 0; i < notches; ++i) XZoomStep(model_, zoom_in);
  zoom_steps_left_ -= zoom_in ? notches : -notches;
  if (zoom_steps_left_ == 0) zoom_timer_.stop();
  changed_();
}

void Interaction::MoveCursor(int points) {
  StepCursor(model_, points);
  CursorMoved();
}

void Interaction::ChasePointer(int x) {
  const int before = model_.block.Px;
  FollowPointer(model_, x);
  if (model_.block.Px != before) CursorMoved();
}

void Interaction::CursorMoved() {
  for (ToolTip& tip : model_.tool_tips) tip.open = false;
  changed_();
}

}  // namespace qelora::glchart
