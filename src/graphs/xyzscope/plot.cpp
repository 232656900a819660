#include "graphs/xyzscope/plot.h"

#include <utility>

#include "activex/common/ole_color.h"
#include "frame/fitted_range.h"

namespace qelora::xyzscope {
namespace {

using xychart::kPlanes;

/// The chart's setters of one coordinate.
struct AxisSetters {
  using Setter = void (xychart::CXychartCtrl::*)(float);

  Setter bottom, span, lower_limit, upper_limit;
  int (xychart::CXychartCtrl::*format)(const QString&);
};

constexpr AxisSetters kAxisSetters[kAxes] = {
    {&Plot::SetMathLX, &Plot::SetMathDX, &Plot::SetUporXNis, &Plot::SetUporXVerh, &Plot::FormatX},
    {&Plot::SetMathLY, &Plot::SetMathDY, &Plot::SetUporYNis, &Plot::SetUporYVerh, &Plot::FormatY},
    {&Plot::SetMathLZSignal, &Plot::SetMathDZSignal, &Plot::SetUporZSignalNis, &Plot::SetUporZSignalVerh,
     &Plot::FormatZ}};

}  // namespace

Plot::Plot() {
  setObjectName("chart");
  SetClrFon(activex::PlainColor(activex::kButtonFace));
  SetClrCur(0xC06060);
  SetClrGrd(0x20C0C0);
  SetClrGrfEnd(0x101060);
  SetClrLeg(0xFF2060);
  SetClrNum(0xC02020);
  SetAutoMX(false);
  SetFixedTime(true);
  SetLeftRight(true);
  SetTypeLine(xychart::kVerticalLines | xychart::kHorizontalLines);
  SetUporDelta(0.01f);
}

int Plot::View() const {
  return static_cast<int>(&model().plane() - kPlanes.data());
}

void Plot::SetView(int view) {
  SetTypeCoord(kPlanes[view].code);
  // A figure fades towards its past.
  SetClrGrfBeg(kPlanes[view].IsTimePlot() ? ClrGrfEnd() : activex::PlainColor(activex::kButtonFace));
}

QString Plot::AxesText(const graphs::Sweep& sweep) const {
  const xychart::Plane& plane = model().plane();
  const auto name = [&](xychart::AxisId axis) {
    return axis == xychart::kTime ? "t" : sweep.traces[axis].channel.name;
  };
  QStringList shown{name(plane.horizontal), name(plane.vertical)};
  if (plane.IsTimePlot()) shown.swapItemsAt(0, 1);
  if (plane.depth) shown << name(*plane.depth);
  return "( " + shown.join(" | ") + " )";
}

AxisRange Plot::Range(int axis) const {
  return {model().axes[axis].lower, model().axes[axis].span};
}

void Plot::SetRange(int axis, const AxisRange& range) {
  (this->*kAxisSetters[axis].bottom)(range.bottom);
  (this->*kAxisSetters[axis].span)(range.span);
}

void Plot::ShowSweep(const graphs::Sweep& sweep) {
  for (int axis = 0; axis < kAxes; ++axis) SetChannel(axis, sweep.traces[axis].channel);
  PutXYZPoints(sweep.traces[0].samples, sweep.traces[1].samples, sweep.traces[2].samples);
}

void Plot::SetChannel(int axis, const frame::ChannelInfo& channel) {
  const AxisSetters& set = kAxisSetters[axis];
  (this->*set.format)(graphs::ValueFormat(channel));
  // The user may have set other limits on the chart's sheet; they last until the channel's range changes.
  const float top = channel.middle + channel.max_level;
  if (std::exchange(channel_tops_[axis], top) == top) return;
  (this->*set.lower_limit)(channel.middle - channel.max_level);
  (this->*set.upper_limit)(top);
}

void Plot::SetTimeBase(const graphs::TimeBase& base, bool show_whole) {
  const auto duration_s = static_cast<float>(base.Duration());
  const bool is_new = NumPoints() != base.length || UporZVerh() != duration_s;
  if (is_new) SetNumPoints(base.length);
  FormatT(graphs::TimeFormat(base));
  if (!is_new && !show_whole) return;
  SetUporZNis(0);
  SetUporZVerh(duration_s);
  SetMathLZ(0);
  SetMathDZ(duration_s);
  SetDeltaT(duration_s / base.length);
}

void Plot::SetComment(int line, const QString& text) {
  SetCommentIND(line);
  SetCommentSTR(text);
}

void Plot::FitRangeTo(int axis, std::span<const float> values) {
  if (const auto range = frame::FitRange(values)) {
    SetRange(axis, {static_cast<float>(range->bottom), static_cast<float>(range->span)});
  }
}

void Plot::AutoScaleView(const graphs::Sweep& sweep) {
  const xychart::Plane& plane = model().plane();
  if (plane.depth == xychart::kZ) return;
  const double whole_s = UporZVerh() - UporZNis();
  for (const xychart::AxisId axis : {plane.horizontal, plane.vertical}) {
    if (axis == xychart::kTime) continue;
    std::span<const float> values = sweep.traces[axis].samples;
    if (plane.IsTimePlot()) values = frame::PointsInView(values, (MathLZ() - UporZNis()) / whole_s, MathDZ() / whole_s);
    FitRangeTo(axis, values);
  }
}

}  // namespace qelora::xyzscope
