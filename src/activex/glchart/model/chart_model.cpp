#include "activex/glchart/model/chart_model.h"

#include <algorithm>
#include <cmath>

#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/layout.h"
#include "activex/glchart/model/merge.h"
#include "activex/glchart/model/value_rules.h"
#include "activex/glchart/model/x_window.h"
#include "activex/glchart/model/y_window.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

constexpr double kDefaultSmallestSpan = 0.001;
constexpr int kMinFontSize = 6;
constexpr int kMaxFontSize = 26;
constexpr double kMillisecondInDays = 1 / 86400000.0;
// Cleared curves are above zero, so that every scale can show them.
constexpr float kValueAfterResize = 1e-8F;
constexpr float kValueAfterRenumber = 1e-6F;

GraphBlock InitialBlock() {
  GraphBlock block{};
  block.BlockSize = kGraphBlockSize;
  block.PlotLeft = block.PlotTop = block.PlotBottomMargin = 16;
  block.PlotWidth = block.PlotHeight = 100;
  block.FontSize = 12;
  block.Number = 1;
  block.NumVisiblePoints = -1;
  block.PointCount = 101;
  block.TypeLine = LineType::kPolyline;
  block.Valid[0] = 1;
  block.LineWidth.fill(1);
  block.Mathlx = 1;
  block.Mathdx = block.Xend = 100;
  block.Mathdy = 2;
  block.UporDelta = kDefaultSmallestSpan;
  block.UporNis = -1e8;
  block.UporVerh = 1e8;
  block.Reference = 1e-6;
  platform::WriteField(block.FormatX, u"x=%7.2f");
  platform::WriteField(block.FormatY[0], u"y=%7.2f");
  std::fill(block.FormatY.begin() + 1, block.FormatY.end(), block.FormatY[0]);
  platform::WriteField(block.FontName, u"MS Shell Dlg");
  block.ClrGrf.fill(0x2020C0);
  block.ClrCrs = block.ClrLeg = 0xC02020;
  block.ClrDig = 0x008080;
  block.ClrFon = PlainColor(activex::kButtonFace);
  block.ClrGrd = 0x00C0C0;
  block.ShowScalePropPage = 1;
  return block;
}

/// Makes every span positive and finite.
void RepairSpans(GraphBlock& block) {
  const auto repair = [&](double& start, double& span) {
    start = FiniteOr(start, 0);
    if (FiniteOr(span, 0) <= 0) span = block.UporDelta;
  };
  repair(block.Mathlx, block.Mathdx);
  repair(block.Mathly, block.Mathdy);
  if (block.Xend <= block.Xfirst) block.Xend = block.Xfirst + block.UporDelta;
  if (block.UporVerh <= block.UporNis) block.UporVerh = block.UporNis + block.UporDelta;
}

void KeepAskedXWindowInData(Properties& properties, double half_step) {
  properties.mathlx = std::max(properties.mathlx, properties.xfirst - half_step);
  properties.mathdx = std::min(properties.mathdx, properties.xend - properties.xfirst + 2 * half_step);
}

void KeepAskedYWindowInLimits(Properties& properties) {
  properties.mathly = std::min(properties.mathly, properties.upor_nis);
  properties.mathdy = std::min(properties.mathdy, properties.upor_verh - properties.upor_nis);
}

}  // namespace

ChartModel::ChartModel() : block(InitialBlock()) {
  if (!store.Reset(block.PointCount, block.Number, 0)) throw std::bad_alloc();
  properties.curve_color = block.ClrGrf[0];
  for (int i = 0; i < kMaxCurves; ++i) curve_names[i] = QString("сигнал %1").arg(i);
  inscription.font = LabelFont(block);
  inscription.color = block.ClrLeg;
}

bool ChartModel::SetSize(int value) {
  const int points = std::clamp(value, 1, kMaxSize) + 1;
  if (!store.Reset(points, block.Number, kValueAfterResize)) return false;
  block.PointCount = points;
  SetPx(block.Px);
  return true;
}

bool ChartModel::SetNumber(int value) {
  const int curves = std::clamp(value, 1, kMaxCurves);
  if (!store.Reset(block.PointCount, curves, kValueAfterRenumber)) return false;
  block.Number = curves;
  if (block.Ind >= curves) SetInd(curves - 1);
  return true;
}

void ChartModel::SetInd(int value) {
  if (value < 0) {
    suspended = value != -1;
    return;
  }
  block.Ind = std::min(value, block.Number - 1);
  properties.curve_color = block.ClrGrf[block.Ind];
}

void ChartModel::SetNumVisiblePoints(int value) {
  block.NumVisiblePoints = std::clamp(value, -1, block.PointCount);
}

void ChartModel::SetPx(int value) {
  block.Px = std::clamp(value, 0, block.PointCount - 1);
}

void ChartModel::SetClrGrf(activex::OleColor color) {
  block.ClrGrf[block.Ind] = properties.curve_color = PlainColor(color);
}

void ChartModel::SetValid(int value) {
  block.Valid[block.Ind] = properties.valid = Flag(value);
}

void ChartModel::SetTypeFill(int value) {
  block.TypeFill[block.Ind] = properties.type_fill = Flag(value);
}

void ChartModel::SetTypeGrf(int value) {
  block.TypeGrf[block.Ind] = block.TypeYAxis == YScale::kLogarithmic ? FillBase::kBottom : OneOfThree(FillBase{value});
  properties.type_grf = static_cast<int>(block.TypeGrf[block.Ind]);
}

void ChartModel::SetLineWidth(int value) {
  block.LineWidth[block.Ind] = properties.line_width = std::clamp(value, 1, kMaxLineWidth);
}

void ChartModel::SetXfirst(double value) {
  block.Xfirst = properties.xfirst = FiniteOr(value, kFallbackStart);
  KeepAskedXWindowInData(properties, half_step);
}

void ChartModel::SetXend(double value) {
  block.Xend = properties.xend = FiniteOr(value, kFallbackSpan);
  half_step = (properties.xend - properties.xfirst) / (block.PointCount - 1) / 2;
  KeepAskedXWindowInData(properties, half_step);
}

void ChartModel::SetMathlx(double value) {
  half_step = AskedHalfStep(*this);
  const double end = properties.xend + half_step;
  double start = std::max(FiniteOr(value, kFallbackStart), properties.xfirst - half_step);
  start = std::min({start, end - properties.mathdx, end - properties.upor_delta});
  properties.mathlx = start;
  // Before the first positive point a logarithmic scale has nothing to show.
  const double shown = HasExponentX(block) ? std::max(start, half_step) : start;
  block.Mathlx = HasExponentX(block) ? ExponentBefore(shown, half_step) : shown;
  RefitXRange(*this);
}

void ChartModel::SetMathdx(double value) {
  half_step = block.PointCount > 2 ? AskedHalfStep(*this) : 1;
  const double room = properties.xend - half_step - properties.mathlx;
  properties.mathdx = std::max(std::min(FiniteOr(value, kFallbackSpan), room), properties.upor_delta);
  block.Mathdx = HasExponentX(block) ? std::log10(properties.mathdx) : properties.mathdx;
  RefitXRange(*this);
}

void ChartModel::SetTypeXAxis(int value) {
  const XScale scale = Clamped(XScale{value}, XScale::kOctave);
  const chart::Interval shown = ShownX(block);
  const bool had_exponents = HasExponentX(block);
  ChooseXScale(scale, block, properties);
  if (HasExponentX(block) != had_exponents) ShowX(*this, shown);
}

void ChartModel::SetAltCoords(int value) {
  const XMode mode = Clamped(XMode{value}, XMode::kPointByPoint);
  if (mode != block.AltCoords) {
    double& smallest = properties.upor_delta;
    if (block.AltCoords == XMode::kDates && smallest == kMillisecondInDays) smallest = kDefaultSmallestSpan;
    if (mode == XMode::kDates && smallest == kDefaultSmallestSpan) smallest = kMillisecondInDays;
  }
  block.AltCoords = mode;
  if (mode == XMode::kExplicit) block.TypeXAxis = XScale::kLinear;
}

void ChartModel::SetTextXAxis(const QString& text) {
  properties.text_x_axis = text;
  platform::WriteField(block.TextXAxis, text);
}

void ChartModel::SetMathly(double value) {
  block.Mathly = properties.mathly = FiniteOr(value, kFallbackStart);
}

void ChartModel::SetMathdy(double value) {
  double span = FiniteOr(value, kFallbackSpan);
  if (block.MakeUpor) span = std::min(span, properties.upor_verh - properties.upor_nis);
  block.Mathdy = properties.mathdy = std::max(span, properties.upor_delta);
}

void ChartModel::SetTypeYAxis(int value) {
  block.TypeYAxis = Clamped(YScale{value}, YScale::kDecibel);
  if (block.TypeYAxis != YScale::kLogarithmic) return;
  if (properties.xfirst < 0) properties.xfirst = properties.upor_delta;
  if (properties.xend < 1) properties.xend = properties.xfirst + properties.upor_delta;
}

void ChartModel::SetTypeYData(int value) {
  block.TypeYData = Clamped(YData{value}, YData::kDecibel);
  block.TypeYAxis = block.TypeYData == YData::kDecibel ? YScale::kDecibel : YScale::kLinear;
}

void ChartModel::SetReference(double value) {
  block.Reference = FiniteOr(value, 0) > 0 ? value : 1;
}

void ChartModel::SetUporVerh(double value) {
  const double lowest = properties.upor_nis + properties.upor_delta;
  block.UporVerh = properties.upor_verh = std::max(FiniteOr(value, kFallbackSpan), lowest);
  KeepAskedYWindowInLimits(properties);
}

void ChartModel::SetUporNis(double value) {
  const double highest = properties.upor_verh - properties.upor_delta;
  block.UporNis = properties.upor_nis = std::min(FiniteOr(value, kFallbackSpan), highest);
  KeepAskedYWindowInLimits(properties);
}

void ChartModel::SetUporDelta(double value) {
  constexpr double kForNotFinite = 1e-6;
  constexpr double kForNotPositive = 1e-12;
  const double span = FiniteOr(value, kForNotFinite);
  block.UporDelta = properties.upor_delta = span > 0 ? span : kForNotPositive;
}

void ChartModel::SetTextYAxis(const QString& text) {
  properties.text_y_axis = text;
  platform::WriteField(block.TextYAxis, text);
}

void ChartModel::SetLog(int value) {
  block.log = properties.log = Flag(value);
}

void ChartModel::SetTypeLine(int value) {
  block.TypeLine = Clamped(LineType{value}, LineType::kPolyline);
}

void ChartModel::SetFontSize(int value) {
  block.FontSize = std::clamp(value, kMinFontSize, kMaxFontSize);
}

void ChartModel::SetCommentInd(int value) {
  properties.comment_ind = std::clamp(value, 0, static_cast<int>(comments.size()) - 1);
}

void ChartModel::LoadCurve(std::span<const float> values) {
  store.LoadCurve(block.Ind, values);
  RefitXRange(*this);
}

void ChartModel::Settle(QSize new_size) {
  half_step = XStep(block) / 2;
  if (!size.isValid()) RefitXRange(*this);
  size = new_size;
  if (incoming) Merge(*incoming, *this);
  incoming.reset();
  RepairSpans(block);
  if (std::exchange(fit_y_pending, false)) FitY(*this, HiddenFirstCurve::kIgnored);
  LayOut(*this);
}

std::vector<int> ChartModel::ShownCurves() const {
  std::vector<int> shown;
  for (int curve = 0; curve < block.Number; ++curve) {
    if (block.Valid[curve]) shown.push_back(curve);
  }
  return shown;
}

}  // namespace qelora::glchart
