#include "analysis/common/analyser_chart.h"

#include <utility>

#include "frame/controls.h"

namespace qelora::analysis {

AnalyserChart::AnalyserChart() {
  frame::ApplyGraphColors(this);
  SetClrFon(activex::kButtonFace);
  SetTypeFill(1);
  SetTypeGrf(static_cast<int>(glchart::FillBase::kBottom));
  SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
}

void AnalyserChart::SetLevelAxis(const LevelAxis& axis) {
  if (std::exchange(levels_, axis) != axis) ViewLevels();
}

void AnalyserChart::Restore(const glchart::GraphBlock& stored) {
  if (stored.BlockSize != glchart::kGraphBlockSize) return;
  OutWindPtr(stored);
  // Reading the block back makes it take effect now, and not over what is set next.
  glchart::GraphBlock present;
  InWindPtr(present);
  if (stored.Xend != present.Xend) ViewFrequencies();
  if (stored.TypeYData != present.TypeYData || stored.UporVerh != present.UporVerh) ViewLevels();
}

void AnalyserChart::SetSpectrumAxis(int points, const SpectrumAxis& axis, std::span<const float> coordinates_hz) {
  if (Size() != points) SetSize(points);
  AltC(coordinates_hz);
  if (Px() >= points) SetPx(points - 1);
  if (frequencies_.end_hz == axis.end_hz) return;
  frequencies_ = axis;
  ViewFrequencies();
}

bool AnalyserChart::ShowsUsualLevels() const {
  return Mathly() == levels_.bottom && Mathdy() == levels_.top_in_view - levels_.bottom;
}

void AnalyserChart::SetExtraCurves(std::vector<ExtraCurve> curves) {
  extra_curves_ = std::move(curves);
  SetNumber(1 + static_cast<int>(extra_curves_.size()));
  for (int index = 1; const ExtraCurve& curve : extra_curves_) {
    SetInd(index);
    SetClrGrf(curve.color);
    SetTypeGrf(static_cast<int>(glchart::FillBase::kBottom));
    SetTypeFill(0);
    PutChnText(curve.name, index++);
  }
  SetInd(0);
}

void AnalyserChart::FormatExtraCurves(const QString& level_format) {
  for (int index = 1; const ExtraCurve& curve : extra_curves_) {
    SetInd(index++);
    FormatY(curve.name + (" " + level_format));
  }
  SetInd(0);
}

void AnalyserChart::ShowCurve(int curve, std::span<const float> values) {
  SetInd(curve);
  SetValid(!values.empty());
  if (!values.empty()) Paint(values);
  SetInd(0);
}

void AnalyserChart::ViewFrequencies() {
  SetXfirst(0);
  SetXend(frequencies_.end_hz);
  const bool is_to_scale = AltCoords() == static_cast<int>(glchart::XMode::kExplicit) &&
                           TypeXAxis() == static_cast<int>(glchart::XScale::kLinear);
  const double start_hz = is_to_scale ? 0 : frequencies_.view_start_hz;
  ShowX(start_hz, start_hz + frequencies_.view_span_hz);
}

void AnalyserChart::ViewLevels() {
  SetTypeYData(static_cast<int>(levels_.data));
  // Each limit is kept on its side of the other, so the first may need a second try.
  SetUporNis(levels_.bottom);
  SetUporVerh(levels_.top);
  SetUporNis(levels_.bottom);
  SetMathly(levels_.bottom);
  SetMathdy(levels_.top_in_view - levels_.bottom);
}

}  // namespace qelora::analysis
