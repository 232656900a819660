#include "automation/Regulator/history_chart.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "frame/controls.h"
#include "frame/value_format.h"

namespace qelora::regulator {

HistoryChart::HistoryChart() {
  constexpr struct {
    const char* name;
    activex::OleColor color;
  } kCurves[] = {{"Текущий = ", 0x000080}, {"Уставка = ", 0x800000}, {"Выход = ", 0x008000}};
  frame::ApplyGraphColors(this);
  SetNumber(std::size(kCurves));
  FormatX("Время = %3.1f с");
  for (int curve = 0; const auto& [name, color] : kCurves) {
    curves_[curve].resize(kLongestHistoryS * kStepsPerSecond, NAN);
    SetInd(curve++);
    SetValid(1);
    SetClrGrf(color);
    FormatY(QString(name) + frame::kAnySize);
  }
  SetOsc(1);
  SetNarrowspec(0);
  SetShowScalePropPage(0);
}

void HistoryChart::SetLength(double length_s) {
  if (std::exchange(length_s_, length_s) == length_s) return;
  SetSize(static_cast<int>(length_s * kStepsPerSecond));
  SetXfirst(-length_s);
  SetXend(0);
  ShowX(-length_s, 0);
  SetPx(Size() - 1);  // The read-outs tell the newest step.
  Draw();
}

void HistoryChart::Clear() {
  for (std::vector<float>& curve : curves_) std::ranges::fill(curve, NAN);
  lowest_ = HUGE_VALF;
  highest_ = -HUGE_VALF;
}

void HistoryChart::Append(const StepResult& step) {
  if (step.is_first) Clear();
  bool is_new_extreme = false;
  for (int curve = 0; const double exact : {step.measured, step.set_value, step.output_trace}) {
    const auto value = static_cast<float>(exact);
    std::vector<float>& points = curves_[curve++];
    *std::shift_left(points.begin(), points.end(), 1) = value;
    if (!std::isfinite(value) || (value >= lowest_ && value <= highest_)) continue;
    (value < lowest_ ? lowest_ : highest_) = value;
    is_new_extreme = true;
  }
  Draw();
  // Otherwise the user's zoom stays.
  if (is_new_extreme) AutoScaleY();
}

void HistoryChart::Draw() {
  for (int curve = 0; curve < std::ssize(curves_); ++curve) {
    SetInd(curve);
    Paint(std::span(curves_[curve]).last(Size()));
  }
}

}  // namespace qelora::regulator
