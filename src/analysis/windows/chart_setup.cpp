#include "analysis/windows/chart_setup.h"

#include <cmath>

#include "frame/controls.h"

namespace qelora::analysis {

using glchart::CGlchartCtrl;

namespace {

/// The scales in force. The properties only read back what the host wrote to them.
glchart::GraphBlock StateOf(CGlchartCtrl& chart) {
  glchart::GraphBlock state{};
  chart.InWindPtr(state);
  return state;
}

}  // namespace

Range WholeSpectrum(const SpectrumInfo& info, const CGlchartCtrl& main_chart) {
  if (!info.HasBands()) return {0, info.rate_hz / 2};
  return {main_chart.Xfirst(), main_chart.Xend() - main_chart.Xfirst()};
}

Range FrequenciesInView(CGlchartCtrl& chart) {
  const bool span_is_ratio = StateOf(chart).TypeXAxis != glchart::XScale::kLinear;
  return {chart.Mathlx(), span_is_ratio ? chart.Mathlx() * (chart.Mathdx() - 1) : chart.Mathdx()};
}

Range LevelsInView(CGlchartCtrl& chart) {
  using glchart::YScale;
  const glchart::GraphBlock state = StateOf(chart);
  const YScale scale = state.TypeYAxis;
  const bool data_in_decibels = state.TypeYData == glchart::YData::kDecibel;
  if (scale == (data_in_decibels ? YScale::kDecibel : YScale::kLinear)) return {state.Mathly, state.Mathdy};

  const auto in_data_units = [&](double y) {
    if (scale == YScale::kDecibel) return state.Reference * std::pow(10, y / 20);
    const double linear = scale == YScale::kLogarithmic ? std::pow(10, y) : y;
    constexpr double kSmallestRatio = 1e-3;  // A linear scale may start at 0, which has no level.
    return data_in_decibels ? 20 * std::log10(std::max(linear / state.Reference, kSmallestRatio)) : linear;
  };
  const double bottom = in_data_units(state.Mathly);
  return {bottom, in_data_units(state.Mathly + state.Mathdy) - bottom};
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
