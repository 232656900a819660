#include "generators/randshake/density_chart.h"

#include <algorithm>
#include <cmath>

namespace qelora::randshake {
namespace {

/// Where a logarithmic axis can begin: a profile may have densities of 0.
float LowestAboveZero(const Preview& preview) {
  float lowest = preview.highest;
  for (const std::span<const float> curve : {std::span(preview.curves.density), std::span(preview.curves.lower)}) {
    for (const float density : curve) {
      if (density > 0) lowest = std::min(lowest, density);
    }
  }
  return lowest;
}

}  // namespace

void SetUpDensityChart(glchart::CGlchartCtrl& chart, const QString& frequency_format) {
  chart.SetOsc(0);
  chart.SetNarrowspec(1);
  chart.SetTypeXAxis(0);
  chart.SetTypeYAxis(0);
  chart.SetReference(0.00003);
  chart.SetTextXAxis("Гц");
  chart.SetTextYAxis(kDensityUnit);
  chart.FormatX(frequency_format);
  chart.SetValid(0);
}

void ShowBand(glchart::CGlchartCtrl& chart, const Target& target, const RandomProfile& profile, int curves) {
  const bool is_logarithmic = profile.is_logarithmic;
  chart.SetNumber(curves);
  chart.SetTypeLine(0);
  if (target.BandLines() == 0) return;
  chart.SetSize(target.BandLines());
  chart.SetTypeXAxis(0);
  shaker::SetXRange(chart, target.first_line * target.spacing_hz, (target.last_line + 1) * target.spacing_hz);
  chart.SetTypeXAxis(is_logarithmic);
  chart.SetTypeYAxis(is_logarithmic);

  FitHeight(chart, target, profile);
}

void FitHeight(glchart::CGlchartCtrl& chart, const Target& target, const RandomProfile& profile,
               const shaker::ExtraHeight& extra) {
  const bool is_logarithmic = chart.TypeYAxis() != 0;
  // A logarithmic axis does not reach down to the weaker stages by itself.
  double least_level = 1;
  for (const STAGEINFO& stage : profile.stages) {
    if (is_logarithmic && stage.level_percent > 0) least_level = std::min(least_level, stage.level_percent / 100);
  }
  double lowest = least_level * (is_logarithmic ? LowestAboveZero(target.preview) : target.preview.lowest);
  if (extra.top > 0 && (extra.bottom > 0 || !is_logarithmic)) lowest = std::min(lowest, extra.bottom);
  const double highest = std::max(target.preview.highest, extra.top);
  chart.SetMakeUpor(0);
  if (is_logarithmic) {
    const double margin = std::pow(10, 0.1);
    chart.ShowY(lowest / margin, highest * margin);
  } else {
    const double margin = 0.1 * (highest - lowest);
    chart.ShowY(-margin, highest + margin);
  }
}

void DrawTolerances(glchart::CGlchartCtrl& chart, int first, std::span<const float> upper,
                    std::span<const float> lower) {
  shaker::DrawCurve(chart, first, {"Допуск(+) %.6f g^2/Гц", kToleranceColor}, upper);
  shaker::DrawCurve(chart, first + 1, {"Допуск(-) %.6f g^2/Гц", kToleranceColor}, lower);
}

void DrawTarget(glchart::CGlchartCtrl& chart, int index, std::span<const float> density) {
  shaker::DrawCurve(chart, index, {"Задано %.6f g^2/Гц", kTargetColor}, density);
}

void LimitZoom(glchart::CGlchartCtrl& chart, std::span<const PSDPOINT> points,
               double (*top)(double highest, bool is_linear)) {
  if (points.empty()) return;
  const auto [lowest, highest] = std::ranges::minmax(points, {}, &PSDPOINT::density);
  const bool is_linear = chart.TypeYAxis() == 0;
  const double lower_limit = is_linear ? -1 : lowest.density / 1000;
  const double upper_limit = top(highest.density, is_linear);
  // Each setter repaints.
  if (chart.MakeUpor() == 1 && chart.UporNis() == lower_limit && chart.UporVerh() == upper_limit) return;
  chart.SetUporNis(lower_limit);
  chart.SetUporVerh(upper_limit);
  chart.SetMakeUpor(1);
}

}  // namespace qelora::randshake
