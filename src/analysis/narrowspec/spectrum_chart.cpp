#include "analysis/narrowspec/spectrum_chart.h"

#include <cmath>
#include <utility>

#include "analysis/narrowspec/readouts.h"

namespace qelora::narrowspec {
namespace {

using glchart::YData;

struct CurveStyle {
  const char* name;
  activex::OleColor color;
};

/// In the order of `SpectrumChart::Curve`.
constexpr CurveStyle kStyles[] = {{"уровень", 0x2716AC}, {"Макс", 0xFF0000}, {"Сред", 0x007F7F}, {"Норм", 0xAC2323}};
constexpr activex::OleColor kGridColor = 0x00C0C0;
constexpr double kSmallestSpan = 0.01;
constexpr double kLinearHeadroom = 1.2;

double PositiveOr(float level, double otherwise) {
  return level > 0 ? level : otherwise;
}

}  // namespace

SpectrumChart::SpectrumChart() {
  SetNarrowspec(1);
  SetShowScalePropPage(1);
  SetMakeUpor(0);
  SetUporDelta(kSmallestSpan);
  SetClrFon(activex::kButtonFace);
  SetClrGrd(kGridColor);
  SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
  SetTextXAxis("Гц");

  SetNumber(kCurves);
  for (int curve = kSpectrum; curve < kCurves; ++curve) {
    SetInd(curve);
    SetClrGrf(kStyles[curve].color);
    SetTypeGrf(static_cast<int>(glchart::FillBase::kBottom));
    SetTypeFill(curve == kSpectrum);
    if (curve != kSpectrum) PutChnText(kStyles[curve].name, curve);
  }
  SetInd(kSpectrum);
}

void SpectrumChart::Describe(const Measurement& measurement, const frame::ChannelInfo& channel) {
  const SpectrumPlan& plan = measurement.spectrum;
  if (Size() != plan.Lines()) SetSize(plan.Lines());
  SetReference(measurement.unit.reference);
  if (std::exchange(nyquist_hz_, plan.rate_hz / 2) != nyquist_hz_) ViewUsableBand();
  if (const LevelRange range = RangeOf(measurement, channel); std::exchange(levels_, range) != range) {
    ViewAllLevels();
  }

  FormatX(FrequencyFormat(plan.LineStepHz()));
  SetTextYAxis(LinearUnit(measurement));
  for (int curve = kSpectrum; curve < kCurves; ++curve) {
    SetInd(curve);
    FormatY(kStyles[curve].name + QString(curve == kSpectrum ? "" : " ") + LevelFormat(measurement, channel.max_level));
  }
  SetInd(kSpectrum);
}

void SpectrumChart::Restore(const glchart::GraphBlock& stored) {
  if (stored.BlockSize != glchart::kGraphBlockSize) return;
  OutWindPtr(stored);
  // Reading the block back makes it take effect now, and not over what is set next.
  glchart::GraphBlock present;
  InWindPtr(present);
  if (stored.Xend != present.Xend) ViewUsableBand();
  if (stored.TypeYData != present.TypeYData || stored.UporVerh != present.UporVerh) ViewAllLevels();
}

void SpectrumChart::Show(const Snapshot& snapshot) {
  ShowCurve(kSpectrum, snapshot.levels);
  ShowCurve(kMaximum, snapshot.held.maximum);
  ShowCurve(kAverage, snapshot.held.average);
}

SpectrumChart::LevelRange SpectrumChart::RangeOf(const Measurement& measurement, const frame::ChannelInfo& channel) {
  const double max_level = PositiveOr(channel.max_level, 1);
  if (!measurement.InDecibels()) return {YData::kLinear, 0, kLinearHeadroom * max_level, max_level};

  constexpr double kUsualResolution = 1e-5;
  const auto decibels = [&](double level) {
    return 20 * std::log10(level / PositiveOr(measurement.unit.reference, 1));
  };
  const double top = decibels(max_level);
  return {YData::kDecibel, decibels(PositiveOr(channel.min_level, max_level * kUsualResolution)), top, top};
}

void SpectrumChart::ViewUsableBand() {
  SetXfirst(0);
  SetXend(nyquist_hz_);
  SetMathlx(0);
  SetMathdx(analysis::kUsableBand * 2 * nyquist_hz_);
}

void SpectrumChart::ViewAllLevels() {
  SetTypeYData(static_cast<int>(levels_.data));
  SetUporNis(levels_.bottom);
  SetUporVerh(levels_.top);
  SetMathly(levels_.bottom);
  SetMathdy(levels_.top_in_view - levels_.bottom);
}

void SpectrumChart::ShowCurve(Curve curve, std::span<const float> values) {
  SetInd(curve);
  SetValid(!values.empty());
  if (!values.empty()) Paint(values);
  SetInd(kSpectrum);
}

}  // namespace qelora::narrowspec
