#include "analysis/modalscope/scope.h"

#include <QBoxLayout>
#include <algorithm>
#include <cmath>

#include "analysis/modalscope/chart_pair.h"
#include "analysis/modalscope/units.h"
#include "dsp/statistics.h"
#include "frame/controls.h"
#include "frame/fitted_range.h"
#include "frame/value_format.h"
#include "platform/format_literal.h"

namespace qelora::modalscope {
namespace {

using grid::CGridCtrl;

activex::OleColor ColorOf(DetectState state) {
  return state == DetectState::kLearning ? 0xC04040 : state == DetectState::kTriggered ? 0xC040C0 : kCurveColor;
}

void PaintMarker(CGridCtrl& chart, int curve, std::size_t first, float level) {
  std::vector<float> values(chart.Size());
  std::fill(values.begin() + first, values.end(), level);
  chart.SetInd(curve);
  chart.FormatY({});
  chart.SetTypeGrf(1);
  chart.SetTypeLine(1);
  chart.SetClrGrf(0xFFFF00);
  chart.SetValid(1);
  chart.Paint(values);
}

}  // namespace

Scope::Scope(const std::function<void()>& on_right_click)
    : charts_{frame::Named(new CGridCtrl, "reference"), frame::Named(new CGridCtrl, "measured")} {
  constexpr int kRightButton = 2;
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(1);
  for (CGridCtrl* chart : charts_) {
    frame::ApplyGraphColors(chart);
    chart->SetClrFon(activex::kButtonFace);
    chart->SetUporDelta(1e-8);
    chart->SetTypeLine(2);
    column->addWidget(chart, 1);
    link_.Add(*chart);
    const auto on_press = [on_right_click](int button) {
      if (button == kRightButton) on_right_click();
    };
    connect(chart, &CGridCtrl::MouseDown, this, on_press, Qt::QueuedConnection);
  }
}

void Scope::SetSizes(const Sizes& sizes) {
  if (std::exchange(sizes_, sizes) == sizes) return;
  const analysis::Range whole{-sizes.CaptureSeconds() / 2, sizes.CaptureSeconds()};
  const QString time_format = frame::DigitsFor(whole.span, 1 / sizes.rate_hz, frame::kChartDigits).Conversion();
  for (const Side side : kSides) {
    analysis::SetXAxis(*charts_[side], sizes.capture, whole, whole);
    charts_[side]->SetPx(sizes.capture / 2);
    charts_[side]->FormatX((side == kReference ? "Опорный" : "Измер.") + (": Время = " + time_format) + kSeconds);
    shown_[side].assign(sizes.capture, 0);
  }
}

void Scope::Label(Side side, const frame::ChannelInfo& channel, double shift, int y_unit_mode) {
  constexpr const char* kSuffixes[] = {"/c^2", "/c", "", "*c", "*c^2"};
  const frame::Digits digits = frame::DigitsFor(channel.max_level + shift, channel.min_level, frame::kChartDigits);
  charts_[side]->SetInd(0);
  charts_[side]->FormatY(platform::AsLiteral(channel.name) + " = " + digits.Conversion() + ' ' +
                         platform::AsLiteral(channel.unit) + kSuffixes[y_unit_mode]);
}

void Scope::ShowWhole() {
  for (CGridCtrl* chart : charts_) {
    analysis::SetXView(*chart, {chart->Xfirst(), sizes_.CaptureSeconds()});
    chart->SetPx(sizes_.capture / 2);
  }
}

void Scope::Show(const Signals& both, DetectState state) {
  for (const Side side : kSides) {
    shown_[side] = both.Shown(side);
    PaintSignal(side);
    charts_[side]->SetClrGrf(ColorOf(state));
    if (first_levels_[side] && state == DetectState::kCaptured) first_levels_[side]->Fit(*charts_[side]);
  }
}

void Scope::MarkWindow(std::optional<std::size_t> first) {
  constexpr float kMargin = 0.2f;
  for (const Side side : kSides) {
    CGridCtrl& chart = *charts_[side];
    const int curves = first ? 3 : 1;
    if (chart.Number() != curves) chart.SetNumber(curves);
    if (first) {
      const auto [lowest, highest] = dsp::MinMax(shown_[side]);
      const float top = highest + kMargin * (highest - lowest);
      PaintMarker(chart, 1, *first, top);
      PaintMarker(chart, 2, *first, lowest - kMargin * (top - lowest));
    }
    PaintSignal(side);
  }
}

void Scope::AutoScale() {
  for (const Side side : kSides) frame::FitChartTo(*charts_[side], shown_[side]);
}

void Scope::CollectView(Settings& settings) const {
  settings.x_start_ratio = static_cast<float>(charts_[kReference]->Mathlx() / sizes_.CaptureSeconds());
  settings.x_width_ratio = static_cast<float>(charts_[kReference]->Mathdx() / sizes_.CaptureSeconds());
  for (const Side side : kSides) {
    settings.y_bottoms[side] = static_cast<float>(charts_[side]->Mathly());
    settings.y_heights[side] = IsFitting(side) ? 0 : static_cast<float>(charts_[side]->Mathdy());
  }
}

void Scope::RestoreView(const Settings& settings) {
  const auto is_view = [](float start, float span) { return span > 0 && std::isfinite(start + span); };
  ShowWhole();
  for (const Side side : kSides) {
    CGridCtrl& chart = *charts_[side];
    if (is_view(settings.x_start_ratio, settings.x_width_ratio)) {
      const double start_s = settings.x_start_ratio * sizes_.CaptureSeconds();
      chart.ShowX(start_s, start_s + settings.x_width_ratio * sizes_.CaptureSeconds());
    }
    if (is_view(settings.y_bottoms[side], settings.y_heights[side])) {
      analysis::SetLevels(chart, {settings.y_bottoms[side], settings.y_heights[side]});
      first_levels_[side].reset();
    }
  }
}

bool Scope::IsFitting(Side side) const {
  return first_levels_[side] && first_levels_[side]->IsFitting(*charts_[side]);
}

void Scope::FitNext(Side side, float full_scale) {
  if (full_scale > 0) analysis::SetLevels(*charts_[side], {-full_scale, 2 * full_scale});
  first_levels_[side].emplace(*charts_[side]);
}

void Scope::PaintSignal(Side side) {
  charts_[side]->SetInd(0);
  charts_[side]->Paint(shown_[side]);
}

}  // namespace qelora::modalscope
