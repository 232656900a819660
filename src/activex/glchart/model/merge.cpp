#include "activex/glchart/model/merge.h"

#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/value_rules.h"
#include "activex/glchart/model/x_window.h"
#include "activex/glchart/model/y_window.h"

namespace qelora::glchart {
namespace {

/// Copies fields and remembers whether any of them differed.
struct Copier {
  template <typename T>
  void operator()(T& field, const std::type_identity_t<T>& value) {
    changed |= field != value;
    field = value;
  }

  bool changed = false;
};

bool MergeLook(const GraphBlock& incoming, ChartModel& model) {
  GraphBlock& block = model.block;
  Copier copy;
  copy(block.ShowScalePropPage, Flag(incoming.ShowScalePropPage));
  for (int i = 0; i < block.Number; ++i) {
    copy(block.TypeFill[i], Flag(incoming.TypeFill[i]));
    copy(block.TypeGrf[i], OneOfThree(incoming.TypeGrf[i]));
    copy(block.Valid[i], Flag(incoming.Valid[i]));
    copy(block.LineWidth[i], std::clamp(incoming.LineWidth[i], 1, kMaxLineWidth));
    copy(block.ClrGrf[i], PlainColor(incoming.ClrGrf[i]));
  }
  copy(block.TypeLine, OneOfThree(incoming.TypeLine));
  copy(block.TypeAbs, std::max(incoming.TypeAbs, 0));
  for (const auto color :
       {&GraphBlock::ClrCrs, &GraphBlock::ClrLeg, &GraphBlock::ClrDig, &GraphBlock::ClrGrd, &GraphBlock::ClrFon}) {
    copy(block.*color, PlainColor(incoming.*color));
  }
  model.SetFontSize(std::clamp(incoming.FontSize, kMinAskedFontSize, kMaxAskedFontSize));
  model.properties.curve_color = block.ClrGrf[block.Ind];
  return copy.changed;
}

bool MergeXAxis(const GraphBlock& incoming, GraphBlock& block) {
  Copier copy;
  const double span = FiniteOr(incoming.Mathdx, kFallbackSpan);
  copy(block.Mathlx, FiniteOr(incoming.Mathlx, kFallbackStart));
  copy(block.Mathdx, span < 0 ? XStep(block) : span);
  copy(block.AltCoords, Clamped(incoming.AltCoords, XMode::kPointByPoint));
  copy(block.AltXMode, Clamped(incoming.AltXMode, ExplicitLayout::kLabelledDecades));
  copy(block.TypeXAxis,
       block.AltCoords == XMode::kExplicit ? XScale::kLinear : Clamped(incoming.TypeXAxis, XScale::kOctave));
  return copy.changed;
}

bool MergeYAxis(const GraphBlock& incoming, GraphBlock& block) {
  Copier copy;
  const double span = FiniteOr(incoming.Mathdy, kFallbackSpan);
  copy(block.Mathly, FiniteOr(incoming.Mathly, kFallbackStart));
  copy(block.Mathdy, span > 0 ? span : block.UporDelta);
  copy(block.TypeYAxis, Clamped(incoming.TypeYAxis, YScale::kDecibel));
  return copy.changed;
}

}  // namespace

void Merge(const GraphBlock& incoming, ChartModel& model) {
  const bool look_changed = MergeLook(incoming, model);
  const bool x_changed = MergeXAxis(incoming, model.block);
  const bool y_changed = MergeYAxis(incoming, model.block);
  model.SetPx(incoming.Px);
  if (look_changed || x_changed || y_changed) {
    RefitXRange(model);
    if (model.block.MakeUpor) ApplyYLimits(model);
  }
  // Hosts take the window from the properties, so these must tell what is now shown.
  if (x_changed) PublishXWindow(model);
  if (y_changed) PublishYWindow(model);
}

}  // namespace qelora::glchart
