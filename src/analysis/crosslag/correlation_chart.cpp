#include "analysis/crosslag/correlation_chart.h"

#include <algorithm>

#include "frame/controls.h"
#include "frame/value_format.h"

namespace qelora::crosslag {
namespace {

struct CurveLook {
  const char* name;
  activex::OleColor color;
};
constexpr CurveLook kCurveLooks[] = {
    {"Уровень", 0x0000C0}, {"Макс.", 0x007F7F}, {"Сред.", 0x00C000}, {"Огиб.", 0xC00000}};

/// The first channel's range, with a margin.
double LargestValue(const Description& measured) {
  return 1.2 * measured.channels[0].max_level;
}

double LargestProduct(const Description& measured) {
  return LargestValue(measured) * LargestValue(measured);
}

QString DelayReadout(const Description& measured) {
  const double half = measured.Axis().span / 2;
  const frame::Digits digits = frame::DigitsFor(half, half / measured.settings.length, frame::kChartDigits, 0);
  return QString::asprintf(measured.settings.distance ? "Дистанция %%%d.%df м" : "Задержка %%%d.%df мс", digits.Width(),
                           digits.decimals + 1);
}

}  // namespace

CorrelationChart::CorrelationChart() {
  frame::ApplyGraphColors(this);
  SetClrFon(activex::kButtonFace);
  SetClrGrd(0x00C0C0);
  SetClrDig(0x008080);
  SetTypeLine(static_cast<int>(glchart::LineType::kPolyline));
  SetUporDelta(1e-9);
  SetNumber(kCurves);
  for (int curve = 0; const CurveLook& look : kCurveLooks) {
    SetInd(curve);
    SetClrGrf(look.color);
    SetTypeFill(0);
    PutChnText(look.name, curve++);
  }
}

void CorrelationChart::Describe(const Description& measured) {
  const auto [start, span] = measured.Axis();
  if (Size() != measured.Points() || Xfirst() != start || Xend() != start + span) ViewDelays(measured);
  if (UporVerh() != LargestProduct(measured)) ViewLevels(measured);
  DescribeCurves(measured);
}

void CorrelationChart::Restore(const glchart::GraphBlock& stored, const Description& measured) {
  if (stored.BlockSize != glchart::kGraphBlockSize) return;
  OutWindPtr(stored);
  // Reading the block back makes it take effect now, and not over what is set next.
  glchart::GraphBlock present;
  InWindPtr(present);
  has_y_view_ = true;
  if (stored.Xfirst != present.Xfirst || stored.Xend != present.Xend) ViewDelays(measured);
  if (stored.UporVerh != LargestProduct(measured)) ViewLevels(measured);
  DescribeCurves(measured);
}

void CorrelationChart::ShowCurve(Curve curve, std::span<const float> values) {
  constexpr float kZero[] = {0};
  SetInd(curve);
  Paint(values.empty() ? kZero : values);
}

bool CorrelationChart::FitFirstView() {
  if (std::exchange(has_y_view_, true)) return false;
  AutoScaleY();
  return true;
}

void CorrelationChart::ViewDelays(const Description& measured) {
  const analysis::Range axis = measured.Axis();
  if (Size() != measured.Points()) SetSize(measured.Points());
  SetXfirst(axis.start);
  SetXend(axis.start + axis.span);
  analysis::SetXView(*this, axis);
  SetPx(measured.Points() / 2);
}

void CorrelationChart::ViewLevels(const Description& measured) {
  // Each limit is kept on its side of the other, so the first may need a second try.
  SetUporNis(-LargestProduct(measured));
  SetUporVerh(LargestProduct(measured));
  SetUporNis(-LargestProduct(measured));
  analysis::SetLevels(*this, {-LargestValue(measured), 2 * LargestValue(measured)});
  has_y_view_ = false;
}

void CorrelationChart::DescribeCurves(const Description& measured) {
  const Settings& settings = measured.settings;
  const std::int32_t shown[] = {1, settings.maximum, settings.mean, settings.envelope};
  FormatX(DelayReadout(measured));
  for (int curve = 0; curve < kCurves; ++curve) {
    SetInd(curve);
    SetValid(shown[curve]);
    FormatY(kCurveLooks[curve].name + (' ' + measured.LevelFormat()));
  }
}

}  // namespace qelora::crosslag
