#include "graphs/stripchart/strip_view.h"

#include <QElapsedTimer>

#include "frame/controls.h"
#include "graphs/stripchart/row_labels.h"

namespace qelora::stripchart {

StripView::StripView(const History& history) : history_(history) {
  constexpr activex::OleColor kGridColour = 0x00C0C0;
  constexpr double kLimit = 100'000;
  constexpr double kFirstSpan = 4000;
  frame::ApplyGraphColors(this);
  SetClrGrd(kGridColour);
  SetClrFon(activex::kButtonFace);
  SetUporNis(-kLimit);
  SetUporVerh(kLimit);
  SetMakeUpor(0);
  SetMathdy(kFirstSpan);
  SetMathly(-kFirstSpan / 2);
  SetOsc(1);
  SetNarrowspec(0);
  FormatX("Точка № %5.0f");
  FormatY("уровень скз %7.2f");

  pause_.setSingleShot(true);
  pause_.callOnTimeout(this, &StripView::LoadCurves);
  // The settings sheet may have shown a curve that was hidden.
  connect(this, &CGlchartCtrl::Modify, this, &StripView::Refresh);
}

void StripView::Configure(const Settings& settings, const frame::ChannelList& channels, bool takes_graph) {
  const Rows& rows = settings.rows;
  if (Size() != settings.Points()) SetSize(settings.Points());
  if (Number() != rows.count) SetNumber(rows.count);
  if (takes_graph) {
    OutWindPtr(settings.graph);
    // Asking for the state makes the chart take the block now, so that the rows' colours and the axis hold over it.
    glchart::GraphBlock taken;
    InWindPtr(taken);
    axis_.reset();
    colours_.clear();
  }

  const TimeAxis axis = AxisOf(settings);
  SetAltCoords(static_cast<int>(axis.is_relative ? glchart::XMode::kUniform : glchart::XMode::kDates));
  if (axis != std::exchange(axis_, axis)) {
    ShowRange(axis.first, axis.span, 0, axis.span);
    SetPx(axis.points - 1);  // The read-out tells the newest values.
  }
  const QString unit = TimeUnitText(settings.time_unit);
  const QString time_format = (settings.time_unit == TimeUnit::kSeconds ? "Время %7.1f " : "Время %7.2f ") + unit;
  FormatX(axis.is_relative ? time_format : "%d:%02d:%02d %d/%02d/%02d");
  SetTextXAxis(axis.is_relative ? unit : QString());
  SetTextYAxis(AxisUnit(settings, channels));

  const std::vector<std::uint32_t> colours(rows.colours.begin(), rows.colours.begin() + rows.count);
  const bool has_new_curves = colours != std::exchange(colours_, colours);
  for (int row = 0; row < rows.count; ++row) {
    const RowLabel label = BuildCurveLabel(settings, row, channels);
    SetInd(row);
    FormatY(label.readout_format);
    PutChnText(label.parameter, row);
    if (!has_new_curves) continue;
    SetValid(1);
    SetTypeGrf(static_cast<int>(glchart::FillBase::kZero));
    SetClrGrf(colours[row]);
  }
  if (has_new_curves) {
    SetTypeAbs(0);
    SetTypeLine(static_cast<int>(glchart::LineType::kPolyline));
  }
  pause_.stop();
  Refresh();
}

void StripView::ScrollTo(double end) {
  ShowRange(end - axis_->span, axis_->span, Mathlx() - Xfirst(), Mathdx());
}

void StripView::Refresh() {
  is_stale_ = true;
  if (!pause_.isActive()) pause_.start(0);
}

void StripView::showEvent(QShowEvent* event) {
  CGlchartCtrl::showEvent(event);
  if (is_stale_) Refresh();
}

StripView::TimeAxis StripView::AxisOf(const Settings& settings) {
  const double position = settings.Scrolls() ? 0 : settings.axis_position;
  // Without the shift, the position is that of time zero in percent of the axis.
  const double first = settings.axis_shift ? position - settings.window : -position * settings.window / 100;
  return {settings.Points(), first, settings.window, settings.relative_time != 0};
}

void StripView::ShowRange(double first, double span, double view_offset, double view_span) {
  SetXfirst(first);
  SetXend(first + span);
  ShowX(first + view_offset, first + view_offset + view_span);
}

void StripView::LoadCurves() {
  constexpr int kPausePerLoad = 20;
  constexpr int kLongestPauseMs = 2000;
  if (!is_stale_ || !isVisible() || window()->isMinimized()) return;
  is_stale_ = false;
  QElapsedTimer loading;
  loading.start();
  glchart::GraphBlock state;
  InWindPtr(state);
  for (int row = 0; row < history_.RowCount(); ++row) {
    if (!state.Valid[row]) continue;
    history_.CopyRow(row, values_);
    SetInd(row);
    Paint(values_);
  }
  if (!axis_->is_relative) {
    history_.CopyDates(dates_);
    AltDate(dates_);
  }
  Display();
  pause_.start(static_cast<int>(std::min<qint64>(kPausePerLoad * loading.elapsed(), kLongestPauseMs)));
}

}  // namespace qelora::stripchart
