#include "generators/sweepshake/profile_chart.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"

namespace qelora::sweepshake {
namespace {

constexpr shaker::Color kProfileColor = 0x30A378;
constexpr shaker::Color kCriticalColor = 0x2020BC;
constexpr shaker::Color kNormalColor = 0x32CC17;

constexpr struct {
  const char* name;
  shaker::Color color;
  int line_width;
} kLimitStyles[] = {{"Макс. Крит. Предел", kCriticalColor, 2},
                    {"Макс. Норм. Предел", kNormalColor, 1},
                    {"Мин. Норм. Предел", kNormalColor, 1},
                    {"Мин. Крит. Предел", kCriticalColor, 2}};

}  // namespace

void SetUpFrequencyChart(glchart::CGlchartCtrl& chart) {
  chart.SetOsc(0);
  chart.SetNarrowspec(1);
  chart.SetSize(kGridPoints - 1);
  shaker::SetXRange(chart, 10, 1000);
  chart.SetTypeXAxis(1);
  chart.SetTypeYAxis(1);
  shaker::SetXRange(chart, 10, 1000);
  chart.SetMathly(-3);
  chart.SetMathdy(4);
  chart.SetTextXAxis("Гц");
  chart.SetTextYAxis("g");
  chart.FormatX("Частота %0.2f Гц");
  chart.SetValid(0);
}

void DrawProfile(glchart::CGlchartCtrl& chart, const ProfileCurves& curves, Quantity unit, int further_curves) {
  const QString unit_text = QStringList{"g", "м/с", "мм"}.value(static_cast<int>(unit));
  // At high frequencies displacements are a few micrometres.
  const char* number = unit == Quantity::kAcceleration ? "%.2f" : "%.3g";
  chart.SetNumber(kProfileCurveCount + further_curves);
  shaker::SetXRange(chart, curves.grid.first_hz, curves.grid.At(kGridPoints - 1));
  chart.SetTextYAxis(unit_text);
  shaker::DrawCurve(chart, 0, {shaker::ReadOutFormat("Амплитуда", number, unit_text), kProfileColor, 1}, curves.level);
  for (int index = 0; const auto& [name, color, line_width] : kLimitStyles) {
    shaker::DrawCurve(chart, 1 + index, {shaker::ReadOutFormat(name, number, unit_text), color, line_width},
                      curves.limits[index]);
    ++index;
  }
  for (int index = 0; index < further_curves; ++index) shaker::DrawCurve(chart, kProfileCurveCount + index, {}, {});
}

void FitToLimits(glchart::CGlchartCtrl& chart, const ProfileCurves& curves) {
  constexpr double kLeastShown = 1e-9;
  const double top = std::max<double>(dsp::MinMax(curves.limits.front()).max, kLeastShown);
  const double bottom = std::max<double>(dsp::MinMax(curves.limits.back()).min, kLeastShown);
  const auto show = [&](double start, double span) {
    chart.SetMathly(start);
    chart.SetMathdy(span);
  };
  if (chart.TypeYAxis() == 0) return show(bottom - 0.05 * (top - bottom), 1.1 * (top - bottom));
  if (chart.TypeYAxis() == 1) return show(std::log10(0.8 * bottom), std::log10(1.5 * top / bottom));
  show(20 * std::log10(bottom / chart.Reference()) - 3, 20 * std::log10(top / bottom) + 6);
}

void DrawPreview(glchart::CGlchartCtrl& chart, const SweepProfile& profile, Quantity unit, int further_curves) {
  if (profile.bands.size() < 2) {
    chart.SetNumber(1);
    return shaker::DrawCurve(chart, 0, {}, {});
  }
  const ProfileCurves curves(profile, unit);
  DrawProfile(chart, curves, unit, further_curves);
  FitToLimits(chart, curves);
}

}  // namespace qelora::sweepshake
