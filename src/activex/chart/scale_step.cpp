#include "activex/chart/scale_step.h"

namespace qelora::chart {
namespace {

constexpr double kClickScroll = 1.0 / 6;
constexpr double kWheelScroll = 0.01;

}  // namespace

double ScaleStep::Share() const {
  const double share = fine ? kWheelScroll : kClickScroll;
  return forwards ? share : -share;
}

double ScaleStep::Factor() const {
  const double factor = fine ? kWheelZoom : kClickZoom;
  return forwards ? factor : 1 / factor;
}

std::optional<ScaleStep> ClickStep(Zone zone) {
  using enum ScaleStep::Axis;
  using enum ScaleStep::Action;
  switch (zone) {
    case Zone::kScrollUp:
    case Zone::kScrollDown:
      return ScaleStep{.axis = kY, .action = kScroll, .forwards = zone == Zone::kScrollUp, .fine = false};
    case Zone::kZoomInY:
    case Zone::kZoomOutY:
      return ScaleStep{.axis = kY, .action = kZoom, .forwards = zone == Zone::kZoomInY, .fine = false};
    case Zone::kScrollRight:
    case Zone::kScrollLeft:
      return ScaleStep{.axis = kX, .action = kScroll, .forwards = zone == Zone::kScrollRight, .fine = false};
    case Zone::kZoomInX:
    case Zone::kZoomOutX:
      return ScaleStep{.axis = kX, .action = kZoom, .forwards = zone == Zone::kZoomInX, .fine = false};
    case Zone::kPlot:
    case Zone::kAutoScale:
    case Zone::kNone:
      break;
  }
  return std::nullopt;
}

std::optional<ScaleStep> WheelStep(Zone zone, bool forwards) {
  const std::optional<ScaleStep> click = ClickStep(zone);
  if (!click) return std::nullopt;
  return ScaleStep{.axis = click->axis, .action = click->action, .forwards = forwards, .fine = true};
}

}  // namespace qelora::chart
