#include "analysis/modalscope/chart_pair.h"

#include <utility>

#include "frame/controls.h"

namespace qelora::modalscope {

using glchart::CGlchartCtrl;

ChartPair::ChartPair(bool share_y_scale)
    : charts_{frame::Named(analysis::MakeChart(), "upper"), frame::Named(analysis::MakeChart(), "lower")} {
  for (CGlchartCtrl* chart : charts_) {
    frame::ApplyGraphColors(chart);
    chart->SetClrFon(activex::kButtonFace);
    chart->SetClrGrf(kCurveColor);
    chart->SetUporDelta(1e-6);
    chart->SetMakeUpor(1);
    chart->SetNarrowspec(1);
    link_.Add(*chart);
  }
  link_.AlsoCopy([share_y_scale](const CGlchartCtrl& source, CGlchartCtrl& other) {
    const auto copy = [&](const char* name) {
      if (other.property(name) != source.property(name)) other.setProperty(name, source.property(name));
    };
    for (const char* name : {"TypeLine", "TypeXAxis", "TypeGrf", "TypeFill", "LineWidth"}) copy(name);
    if (!share_y_scale || other.TypeYAxis() == source.TypeYAxis()) return;
    const auto [lowest, highest] = other.ShownY();
    copy("TypeYAxis");
    other.ShowY(lowest, highest);
  });
}

void ChartPair::SetLines(int lines, double rate_hz) {
  if (!TakeAxis({false, lines, rate_hz})) return;
  for (CGlchartCtrl* chart : charts_) analysis::SetXAxis(*chart, lines, {0, rate_hz / 2}, {0, rate_hz / 2});
}

void ChartPair::SetFrequencies(std::span<const float> frequencies_hz, double rate_hz) {
  constexpr double kFirstShownHz = 5;
  const int points = static_cast<int>(frequencies_hz.size());
  if (!TakeAxis({true, points, rate_hz})) return;
  for (CGlchartCtrl* chart : charts_) {
    analysis::SetXAxis(*chart, points, {kFirstShownHz, rate_hz / 5 - kFirstShownHz}, {kFirstShownHz, rate_hz / 5});
    chart->AltC(frequencies_hz);
  }
}

bool ChartPair::TakeAxis(const Axis& axis) {
  if (std::exchange(axis_, axis) == axis) return false;
  levels_ = {};
  for (CGlchartCtrl* chart : charts_) {
    chart->SetAltCoords(axis.is_explicit);
    chart->SetTypeAbs(axis.is_explicit ? glchart::kNoVerticalGrid : 0);
    chart->SetTypeXAxis(axis.is_explicit);
    chart->SetTypeYAxis(axis.is_explicit);
  }
  return true;
}

}  // namespace qelora::modalscope
