#include "analysis/thdgauge/period_views.h"

#include <QBoxLayout>

#include "analysis/windows/chart_setup.h"
#include "dsp/statistics.h"
#include "frame/controls.h"
#include "frame/fitted_range.h"
#include "frame/value_format.h"
#include "platform/format_literal.h"

namespace qelora::thdgauge {
namespace {

constexpr double kSmallestSpan = 1e-8;

QString ReadoutFormat(const QString& name, double largest, double resolution) {
  return platform::AsLiteral(name) + " = " + frame::DigitsFor(largest, resolution, frame::kChartDigits).Conversion();
}

}  // namespace

PeriodTexts::PeriodTexts(int points, const frame::ChannelInfo& channel, double shift)
    : points(points),
      channel(channel.name),
      angle(ReadoutFormat("Град", kPeriodDegrees, kPeriodDegrees / (points + 1.0))),
      signal(ReadoutFormat(channel.name, shift + channel.max_level, channel.min_level) + ' ' + channel.unit),
      distortion(ReadoutFormat("Искажения", shift + channel.max_level, channel.min_level) + ' ' + channel.unit) {}

PeriodGraphs::PeriodGraphs(const std::function<void()>& on_right_click) {
  constexpr int kStraightLines = 2;
  constexpr int kRightButton = 2;
  constexpr activex::OleColor kCurveColor = 0x2020C0;
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(1);
  graphs_[0]->setObjectName("signal");
  graphs_[1]->setObjectName("distortion");
  for (grid::CGridCtrl* graph : graphs_) {
    frame::ApplyGraphColors(graph);
    graph->SetUporDelta(kSmallestSpan);
    graph->SetTypeLine(kStraightLines);
    graph->SetClrFon(activex::kButtonFace);
    graph->SetClrGrf(kCurveColor);
    analysis::SetXAxis(*graph, graph->Size(), {0, kPeriodDegrees}, {0, kPeriodDegrees});
    connect(graph, &grid::CGridCtrl::MouseDown, this, [on_right_click](int button) {
      if (button == kRightButton) on_right_click();
    });
    column->addWidget(graph, 1);
  }
}

void PeriodGraphs::Describe(const PeriodTexts& texts, const QString& caption) {
  for (grid::CGridCtrl* graph : graphs_) {
    if (graph->Size() != texts.points) graph->SetSize(texts.points);
    graph->FormatX(texts.angle);
    graph->Formatxy(caption);
  }
  graphs_[0]->FormatY(texts.signal);
  graphs_[1]->FormatY(texts.distortion);
}

void PeriodGraphs::Show(const Distortion& result) {
  graphs_[0]->Paint(result.signal_period);
  graphs_[1]->Paint(result.distortion_period);
  if (!has_y_view_ && !result.harmonics.empty()) AutoScale(result);
}

void PeriodGraphs::AutoScale(const Distortion& result) {
  frame::FitChartTo(*graphs_[0], result.signal_period, kSmallestSpan);
  frame::FitChartTo(*graphs_[1], result.distortion_period, kSmallestSpan);
  has_y_view_ = true;
}

void PeriodGraphs::StoreView(Settings& settings) const {
  settings.x_start = static_cast<float>(graphs_.front()->Mathlx());
  settings.x_span = static_cast<float>(graphs_.front()->Mathdx());
  for (std::size_t i = 0; i < graphs_.size(); ++i) {
    settings.y_start[i] = static_cast<float>(graphs_[i]->Mathly());
    settings.y_span[i] = has_y_view_ ? static_cast<float>(graphs_[i]->Mathdy()) : 0;
  }
}

void PeriodGraphs::RestoreView(const Settings& settings) {
  has_y_view_ = settings.y_span[0] > 0 && settings.y_span[1] > 0;
  for (std::size_t i = 0; i < graphs_.size(); ++i) {
    grid::CGridCtrl& graph = *graphs_[i];
    analysis::SetXView(graph, {settings.x_start, settings.x_span});
    if (has_y_view_) analysis::SetLevels(graph, {settings.y_start[i], settings.y_span[i]});
    graph.SetPx(static_cast<int>(settings.x_start / kPeriodDegrees * static_cast<float>(graph.Size())));
  }
}

PolarWindow::PolarWindow(frame::CDialog_QEL& host) : FloatingWindow(host) {
  setWindowTitle(kTitle);
  SetView(plot_);
  resize(plot_->sizeHint());
}

void PolarWindow::Describe(const PeriodTexts& texts) {
  if (plot_->Size() != texts.points) plot_->SetSize(texts.points);
  plot_->SetAngleLast(kPeriodDegrees - kPeriodDegrees / static_cast<double>(texts.points));
  plot_->FormatAngle(texts.angle);
  plot_->FormatValue(texts.signal);
  plot_->Caption(texts.channel);
}

void PolarWindow::Show(const Distortion& result) {
  if (!IsOpen()) return;
  const float peak = dsp::Maximum(result.signal_period).value;
  std::vector<float> curve = result.distortion_period;
  for (float& value : curve) value += peak;
  plot_->Paint(curve);
}

}  // namespace qelora::thdgauge
