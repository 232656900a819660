#include "viewer/recbrowse/view/graph_page.h"

#include <QBoxLayout>
#include <QEvent>
#include <algorithm>
#include <cmath>
#include <ranges>

#include "activex/glchart/model/curve_store.h"
#include "frame/controls.h"
#include "platform/format_literal.h"
#include "viewer/recbrowse/data/graph_axes.h"

namespace qelora::recbrowse {
namespace {

using glchart::CGlchartCtrl;
using glchart::XMode;

constexpr activex::OleColor kGraphBackground = 0xD8E9EC;
constexpr activex::OleColor kCurveColors[] = {0x2020A8, 0xA82020, 0x208020};

/// The chart rounds a date to its second unless others lie within it, and the table cuts it: this much earlier they
/// name the same one. In days.
constexpr double kChartDateLead = 0.5 / 86400;

/// All that a float holds, as a spectrum's density may lie at 1e-8.
constexpr char kEveryDigit[] = "%.7g";

QString ReadoutFormat(const Column& column, const char* number) {
  return platform::AsLiteral(column.name) + ' ' + number + ' ' + platform::AsLiteral(column.unit);
}

}  // namespace

GraphPage::GraphPage(const ResultData& data) : data_(data) {
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  layout->addWidget(frame::Named(chart_, "chart"));
  layout->addWidget(frame::Named(scroll_bar_, "graph_scroll"));
  setFocusProxy(chart_);
  frame::ApplyGraphColors(chart_);

  connect(scroll_bar_, &QScrollBar::valueChanged, this, [this](int first) {
    ShowRows({first, scroll_bar_->pageStep()});
  });
  connect(chart_, &CGlchartCtrl::MouseWheel, this, &GraphPage::UpdateScrollBar);
  chart_->installEventFilter(this);
  RebuildGraph();
}

/// Whatever moves the chart's window repaints it, also a smooth zoom, which has no signal.
bool GraphPage::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::Paint && !scroll_bar_->isSliderDown()) UpdateScrollBar();
  return QWidget::eventFilter(watched, event);
}

std::vector<const Column*> GraphPage::Curves() const {
  std::vector<const Column*> curves;
  for (const Column& column : data_.columns) {
    if (HasCurves() && column.number != kXColumn && curves.size() < glchart::kMaxCurves) curves.push_back(&column);
  }
  return curves;
}

void GraphPage::RebuildGraph() {
  constexpr double kLeastSavedSpan = 0.0001;
  constexpr int kDecibelScale = 2;
  count_ = GraphPointCount(data_);
  uniform_x_ = UniformX(data_);
  loaded_ = {0, std::min(count_, glchart::kMaxSize)};
  ApplyGraphSettings();
  LabelCurves();
  if (HasCurves()) {
    LoadRows(0);
    ShowRows(SavedXWindow(data_).value_or(data_.focus.selection.value_or(loaded_)));
    // A window in decibels over a reference that the file does not name says nothing about linear values.
    const bool is_window_known =
        data_.graph.type_y_data != 0 || data_.graph.type_y_axis != kDecibelScale || LevelAxisOf(data_).reference;
    chart_->SetUporDelta(kLeastSavedSpan);
    if (const formats::DtuWindow& window = data_.graph.window; is_window_known && window.y_span > kLeastSavedSpan) {
      chart_->SetMathly(window.y_start);
      chart_->SetMathdy(window.y_span);
    } else if (!data_.focus.selection) {
      chart_->AutoScaleY();
    }
    if (data_.focus.cursor && VisibleRows().Holds(*data_.focus.cursor)) SetCursorRow(*data_.focus.cursor);
  }
  UpdateScrollBar();
}

void GraphPage::ApplyGraphSettings() {
  constexpr int kEmptyChartPoints = 100;
  const formats::DtuGraphSettings& settings = data_.graph;
  const XMode mode = uniform_x_ || !HasCurves() ? XMode::kUniform : data_.HasDates() ? XMode::kDates : XMode::kExplicit;
  // For explicit coordinates the octave scale stands for labelled points.
  const int own_scale =
      static_cast<int>(mode == XMode::kExplicit ? glchart::XScale::kOctave : glchart::XScale::kLinear);
  const std::vector<const Column*> columns = Curves();
  const int curves = static_cast<int>(columns.size());
  chart_->SetNumber(curves);
  chart_->SetSize(HasCurves() ? loaded_.count : kEmptyChartPoints);
  chart_->SetAltCoords(static_cast<int>(mode));
  chart_->SetTypeXAxis(uniform_x_ && data_.X(count_ - 1) > 0 ? settings.type_x_axis : own_scale);
  chart_->SetTypeYData(settings.type_y_data);
  chart_->SetTypeYAxis(settings.type_y_axis);
  chart_->SetOsc(settings.osc);
  chart_->SetNarrowspec(uniform_x_ ? settings.narrowspec : 0);
  chart_->SetTypeLine(settings.type_line);
  chart_->SetClrFon(settings.background.value_or(kGraphBackground));
  for (int curve = chart_->Number() - 1; curve >= 0; --curve) {
    const formats::DtuCurve own_look{.color = kCurveColors[curve % std::size(kCurveColors)]};
    const formats::DtuCurve look = curve < curves ? columns[curve]->look.value_or(own_look) : own_look;
    chart_->SetInd(curve);
    chart_->SetValid(curve < curves);
    chart_->SetClrGrf(look.color);
    chart_->SetLineWidth(look.line_width);
  }
}

void GraphPage::LabelCurves() {
  constexpr double kUsualReference = 0.001;
  const LevelAxis levels = LevelAxisOf(data_);
  chart_->SetTextYAxis(levels.title);
  chart_->SetReference(levels.reference.value_or(kUsualReference));
  const Column* x = data_.FindColumn(kXColumn);
  chart_->SetTextXAxis(data_.HasDates() ? QString("Время") : x ? x->unit : QString());
  chart_->FormatX(x ? ReadoutFormat(*x, "%8.6f") : QString());
  for (int curve = 0; const Column* column : Curves()) {
    chart_->SetInd(curve);
    chart_->FormatY(ReadoutFormat(*column, kEveryDigit));
    chart_->PutChnText(column->name, curve++);
  }
}

void GraphPage::LoadRows(int first) {
  loaded_.first = first;
  // Dates and explicit coordinates only label points that stand at even steps.
  const Ramp axis = uniform_x_.value_or(Ramp{});
  chart_->SetXfirst(axis.first + loaded_.first * axis.step);
  chart_->SetXend(axis.first + loaded_.End() * axis.step);
  std::vector<float> values(loaded_.count);
  if (data_.HasDates()) {
    std::vector<double> dates(loaded_.count);
    data_.x_dates.Read(first, dates);
    // The first half second of the epoch cannot be earlier: before it the fraction of a date changes its direction.
    const double shift = data_.date_lead - (glchart::AreFineDates(dates) ? 0 : kChartDateLead);
    for (double& date : dates) date = std::max(date + shift, std::min(date, 0.0));
    chart_->AltDate(dates);
  } else if (const Column* x = data_.FindColumn(kXColumn); x && !uniform_x_) {
    x->values.Read(first, values);
    chart_->AltC(values);
  }
  for (int curve = 0; const Column* column : Curves()) {
    column->values.Read(first, values);
    // A column may end before X: its cells are empty from there on.
    std::ranges::fill(values | std::views::drop(std::max(column->values.Size() - first, 0)), NAN);
    chart_->SetInd(curve++);
    chart_->Paint(values);
  }
}

void GraphPage::ShowRows(RowRange rows) {
  constexpr double kMarginSteps = 0.4;  // Less than a half, so that the edges round to the first and the last row.
  if (!HasCurves()) return;
  const int cursor = CursorRow();
  rows.count = std::clamp(rows.count, 1, loaded_.count);
  rows.first = std::clamp(rows.first, 0, count_ - rows.count);
  if (rows.first < loaded_.first || rows.End() > loaded_.End()) {
    LoadRows(std::clamp(rows.first - (loaded_.count - rows.count) / 2, 0, count_ - loaded_.count));
  }

  const Ramp axis = uniform_x_.value_or(Ramp{});
  double left = axis.first + (rows.first - kMarginSteps) * axis.step;
  double right = axis.first + (rows.End() - 1 + kMarginSteps) * axis.step;
  const Column* x = data_.FindColumn(kXColumn);
  // With explicit coordinates the linear scale has an axis of their own.
  const bool is_at_coordinates = chart_->AltCoords() == static_cast<int>(XMode::kExplicit) &&
                                 chart_->TypeXAxis() == static_cast<int>(glchart::XScale::kLinear);
  if (is_at_coordinates && x) {
    left = x->values[std::min(rows.first, x->values.Size() - 1)];
    right = x->values[std::min(rows.End(), x->values.Size()) - 1];
  }
  chart_->ShowX(left, right);
  chart_->SetPx(std::clamp(cursor, rows.first, rows.End() - 1) - loaded_.first);
}

RowRange GraphPage::VisibleRows() const {
  if (!HasCurves()) return {};
  const int first = std::min(chart_->getStartPoint(), loaded_.count - 1);
  return {loaded_.first + first, std::clamp(chart_->getEndPoint() + 1, first + 1, loaded_.count) - first};
}

int GraphPage::CursorRow() const {
  return HasCurves() ? loaded_.first + std::min(chart_->Px(), loaded_.count - 1) : 0;
}

void GraphPage::SetCursorRow(int row) {
  if (row < 0 || row >= count_ || row == CursorRow()) return;
  if (const RowRange visible = VisibleRows(); !visible.Holds(row)) {
    ShowRows({row - visible.count / 2, visible.count});
    UpdateScrollBar();
  }
  chart_->SetPx(row - loaded_.first);
}

void GraphPage::UpdateScrollBar() {
  const RowRange visible = VisibleRows();
  const QSignalBlocker quiet(scroll_bar_);
  scroll_bar_->setRange(0, count_ - visible.count);
  scroll_bar_->setPageStep(visible.count);
  scroll_bar_->setSingleStep(std::max(visible.count / 10, 1));
  scroll_bar_->setValue(visible.first);
}

}  // namespace qelora::recbrowse
