#include "analysis/syncaverage/curve_windows.h"

#include <algorithm>

#include "analysis/syncaverage/result_files.h"
#include "frame/dialog_qel.h"

namespace qelora::syncaverage {

glchart::CGlchartCtrl* NewLevelChart() {
  constexpr double kSmallestSpan = 1e-8;
  glchart::CGlchartCtrl* chart = analysis::MakeChart();
  chart->SetUporDelta(kSmallestSpan);
  chart->SetNarrowspec(1);
  chart->SetShowScalePropPage(1);
  return chart;
}

void DescribeLevels(glchart::CGlchartCtrl& chart, const Description& measured) {
  // Setting the kind of data also takes back the scale that the user may have chosen.
  if (chart.TypeYData() != measured.settings.decibels) chart.SetTypeYData(measured.settings.decibels);
  chart.SetLog(measured.settings.decibels);
  chart.SetReference(measured.Reference());
  chart.SetTextYAxis(measured.Unit());
}

PolarWindow::PolarWindow(frame::CDialog_QEL& host) : FloatingWindow(host) {
  setWindowTitle(kTitle);
  plot_->SetSize(kPeriodPoints);
  plot_->SetAngleLast(kPeriodDegrees - kPeriodDegrees / kPeriodPoints);
  plot_->FormatAngle("Фаза =%3.4f град");
  SetView(plot_);
  resize(plot_->sizeHint());
}

void PolarWindow::Describe(const Description& measured) {
  plot_->FormatValue(measured.ValueReadout());
  plot_->Caption(measured.signal.name);
  plot_->SetTeeth(measured.settings.wheel_teeth, measured.settings.wheel);
}

void PolarWindow::Feed(std::span<const float> period) {
  if (IsOpen()) plot_->Paint(period);
}

SpectrumWindow::SpectrumWindow(frame::CDialog_QEL& host, const Description& measured)
    : FloatingWindow(host), measured_(measured) {
  constexpr activex::OleColor kBarColor = 0x2020C0;
  setWindowTitle("Синхронное накопление - Уровень гармоник");
  chart_->Formatxy(windowTitle());
  chart_->FormatX("Гармоника %.0f");
  chart_->PutChnText("Спектр", 0);
  chart_->SetClrGrf(kBarColor);
  chart_->SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
  chart_->SetTypeGrf(static_cast<int>(glchart::FillBase::kBottom));
  chart_->SetTypeFill(1);
  SetView(chart_);
  AddStartAndStop();
  AddButton("save", "Запись", [this] {
    if (!has_levels_) return this->host().ShowError(frame::kNoResultToSaveText);
    SaveAs({.prefix = kResultPrefix},
           [table = OrdersTable(measured_, levels_)](const QString& path) { return WriteTable(path, table); });
  });
}

void SpectrumWindow::Retitle() {
  DescribeLevels(*chart_, measured_);
  chart_->FormatY(measured_.LevelReadout());
}

void SpectrumWindow::Reset() {
  const int orders = measured_.settings.orders;
  const analysis::Range whole{1, static_cast<double>(orders)};
  // A bar reaches half a step to either side.
  if (std::ssize(levels_) != orders) analysis::SetXAxis(*chart_, orders, whole, {whole.start - 0.5, whole.span});
  levels_.assign(orders, 0);
  has_levels_ = false;
  chart_->Paint(levels_);
  range_ = {};
}

void SpectrumWindow::Feed(std::span<const float> levels) {
  if (!IsOpen() || !IsRunning()) return;
  has_levels_ = true;
  std::copy_n(levels.begin(), levels_.size(), levels_.begin());
  chart_->Paint(levels_);
  if (const auto range = range_.Take(levels_)) analysis::SetLevels(*chart_, *range);
}

}  // namespace qelora::syncaverage
