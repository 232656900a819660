#include "analysis/windows/chart_setup.h"

#include "frame/controls.h"

namespace qelora::analysis {

using glchart::CGlchartCtrl;

namespace {

Range RangeOf(chart::Interval shown) {
  return {shown.from, shown.to - shown.from};
}

}  // namespace

Range WholeSpectrum(const SpectrumInfo& info, const CGlchartCtrl& main_chart) {
  if (!info.HasBands()) return {0, info.rate_hz / 2};
  return {main_chart.Xfirst(), main_chart.Xend() - main_chart.Xfirst()};
}

Range FrequenciesInView(CGlchartCtrl& chart) {
  return RangeOf(chart.ShownX());
}

Range LevelsInView(CGlchartCtrl& chart) {
  return RangeOf(chart.ShownY());
}

Range FirstLevels(Quantity quantity, CGlchartCtrl& main_chart) {
  const Range levels = LevelsInView(main_chart);
  switch (quantity) {
    case Quantity::kReal:
    case Quantity::kImaginary: {
      const double top = levels.start + levels.span > 0 ? levels.start + levels.span : levels.span;
      return {-top, 2 * top};
    }
    case Quantity::kPhase:
      return {-200, 400};
    case Quantity::kCoherence:
    case Quantity::kResponse:
      return {-0.1, 1.2};
    case Quantity::kLevel:
    case Quantity::kCepstrum:
      break;
  }
  return levels;
}

QString ShortUnit(const SpectrumInfo& info, Quantity quantity) {
  if (quantity == Quantity::kCoherence) return {};
  return info.decibels ? "дБ" : info.unit;
}

void LabelBands(CGlchartCtrl& chart, const SpectrumInfo& info) {
  if (!info.HasBands()) return;
  chart.SetAltCoords(static_cast<int>(glchart::XMode::kExplicit));
  chart.AltC(info.band_centres_hz);
}

CGlchartCtrl* MakeChart() {
  auto* chart = new CGlchartCtrl;
  frame::ApplyGraphColors(chart);
  chart->SetClrFon(activex::kButtonFace);
  chart->SetTypeAbs(0);
  chart->SetTypeLine(static_cast<int>(glchart::LineType::kPolyline));
  chart->SetMakeUpor(0);
  chart->SetUporDelta(0.01);
  return chart;
}

CGlchartCtrl* MakeBarChart() {
  CGlchartCtrl* chart = MakeChart();
  chart->SetClrGrf(0x202040);
  chart->SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
  chart->SetTypeGrf(static_cast<int>(glchart::FillBase::kBottom));
  chart->SetTypeFill(1);
  return chart;
}

}  // namespace qelora::analysis
