#include "analysis/histview/histogram_chart.h"

#include <algorithm>
#include <utility>

#include "analysis/windows/chart_setup.h"
#include "dsp/statistics.h"
#include "frame/controls.h"
#include "frame/value_format.h"
#include "platform/format_literal.h"

namespace qelora::histview {
namespace {

constexpr PerCurve<activex::OleColor> kCurveColors = {0x9600, 0x960000, 0x50B4, 0x9696};
constexpr char kValueFormat[] = " %7.4f";

}  // namespace

HistogramChart::HistogramChart() {
  // The share of one column in a million must still fill the chart.
  constexpr double kSmallestSpan = 1e-8;
  frame::ApplyGraphColors(this);
  SetClrDig(0x4080);
  SetClrFon(0xEFEFEF);
  SetUporDelta(kSmallestSpan);
  SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
  SetTypeFill(1);
  PutChnText("Сигнал", 0);
  const auto leave_to_user = [this] { height_follows_ = false; };
  connect(this, &CGlchartCtrl::MouseDown, this, leave_to_user);
  connect(this, &CGlchartCtrl::MouseWheel, this, leave_to_user);
}

void HistogramChart::SetUp(const Distribution& result, const Settings& settings, const frame::ChannelInfo& channel) {
  by_voltage_ = settings.by_voltage;
  if (std::exchange(mode_, settings.y_mode) != settings.y_mode) height_follows_ = true;
  if (std::exchange(axis_, result.axis) != result.axis) {
    int points = axis_.columns;
    while (points > glchart::kMaxSize) points /= 2;
    const analysis::Range whole{-axis_.half_range, 2 * axis_.half_range};
    analysis::SetXAxis(*this, points, whole, whole);
    height_follows_ = true;
  }

  SetNumber(1 + static_cast<int>(std::ranges::count(result.curves, false, &std::vector<float>::empty)));
  for (int curve = 0, index = 1; curve < kCurveCount; ++curve) {
    if (result.curves[curve].empty()) continue;
    SetInd(index);
    FormatY(QString(kCurveNames[curve]) + kValueFormat);
    SetValid(1);
    SetClrGrf(kCurveColors[curve]);
    PutChnText(kCurveNames[curve], index++);
  }
  SetInd(0);
  FormatY(platform::AsLiteral(channel.name) + kValueFormat);
  FormatX(settings.by_voltage ? QString("столбец ") + frame::kAnySize + channel.unit
                              : QString("Текущие настройки АЦП %7.2f ") + kBitUnit);
  SetPx(Size() / 2);
}

void HistogramChart::Store(glchart::GraphBlock& block) {
  InWindPtr(block);
  if (height_follows_) block.Mathdy = 0;
}

void HistogramChart::Restore(const glchart::GraphBlock& stored) {
  if (stored.BlockSize != glchart::kGraphBlockSize) return;
  glchart::GraphBlock present;
  InWindPtr(present);
  glchart::GraphBlock wanted = stored;
  // A block that comes with other settings says nothing of their curves, nor of their axis.
  for (int curve = std::clamp(stored.Number, 1, Number()); curve < Number(); ++curve) {
    wanted.Valid[curve] = 1;
    wanted.ClrGrf[curve] = present.ClrGrf[curve];
  }
  const bool has_height = stored.Mathdy > 0;
  if (stored.Xend == present.Xend) {
    height_follows_ = !has_height;
  } else {
    wanted.Mathlx = present.Mathlx;
    wanted.Mathdx = present.Mathdx;
  }
  if (!has_height) {
    wanted.Mathly = present.Mathly;
    wanted.Mathdy = present.Mathdy;
  }
  OutWindPtr(wanted);
}

void HistogramChart::Show(const Distribution& result) {
  int index = 1;
  for (const std::vector<float>& curve : result.curves) {
    if (!curve.empty()) Load(index++, curve);
  }
  Load(0, result.histogram);
  if (height_follows_ && result.samples > 0) FitHeight(result);
}

void HistogramChart::Load(int curve, std::span<const float> values) {
  const std::size_t points = Size();
  if (values.size() > points) {
    thinned_.resize(points);
    for (std::size_t point = 0; point < points; ++point) {
      thinned_[point] = *std::max_element(values.begin() + point * values.size() / points,
                                          values.begin() + (point + 1) * values.size() / points);
    }
    values = thinned_;
  }
  SetInd(curve);
  Paint(values);
}

void HistogramChart::AutoScale(const Distribution& result) {
  height_follows_ = false;
  FitHeight(result);
  const Moments& moments = result.moments;
  if (moments.first < 0) return;
  // On the voltage scale it begins one column earlier.
  const int first = moments.first - (by_voltage_ ? 1 : 0);
  analysis::SetXView(*this, {axis_.Offset(first) * axis_.Width(), std::max(moments.last - first, 1) * axis_.Width()});
  SetPx(Size() / 2);
}

void HistogramChart::FitHeight(const Distribution& result) {
  // A law may stand many times as high.
  constexpr double kHeadroom = 1.2;
  analysis::SetLevels(*this, {0, kHeadroom * dsp::Maximum(result.histogram).value});
}

Columns HistogramChart::ColumnsInView() const {
  const auto column_at = [this](double x) {
    const double column = (x + axis_.half_range) / axis_.Width();
    return column > 0 ? static_cast<int>(std::min(column, axis_.columns - 1.0)) : 0;
  };
  const int first = column_at(Mathlx());
  return {first, std::max(first, column_at(Mathlx() + Mathdx())) + 1};
}

}  // namespace qelora::histview
