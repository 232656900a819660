#include "analysis/eventtrigger/chart_stack.h"

#include <QBoxLayout>
#include <cmath>

#include "analysis/common/readout_texts.h"
#include "frame/controls.h"
#include "platform/format_literal.h"
#include "platform/ole_date.h"

namespace qelora::eventtrigger {
namespace {

using glchart::CGlchartCtrl;

constexpr double kSecondsInDay = 86'400;

/// The second curve, of the maxima, is filled down to the first.
void SetMonitoring(CGlchartCtrl& chart, bool monitoring) {
  const int curves = monitoring ? 2 : 1;
  if (chart.Number() != curves) chart.SetNumber(curves);
  if (!monitoring) return;
  chart.SetInd(1);
  chart.SetValid(1);
  chart.SetClrGrf(0x271CAC);
  chart.SetTypeFill(1);
  chart.SetTypeGrf(static_cast<int>(glchart::FillBase::kPreviousCurve));
}

void SetReadouts(CGlchartCtrl& chart, const QString& name, const QString& unit) {
  const QStringList kinds = chart.Number() == 1 ? QStringList{""} : QStringList{" min", " max"};
  for (int curve = 0; curve < kinds.size(); ++curve) {
    chart.SetInd(curve);
    chart.FormatY(platform::AsLiteral(name) + kinds[curve] + " = " +
                  analysis::LinearLevelFormat(platform::AsLiteral(unit)));
  }
}

}  // namespace

QString ComponentName(const Settings& settings, int component) {
  return settings.IsVector() ? QString("Сигнал ") + "XYZ"[component] : "Сигнал";
}

ChartStack::ChartStack() {
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(0);
  for (int i = 0; const char* name : {"x", "y", "z", "detection"}) {
    CGlchartCtrl* chart = charts_[i++] = frame::Named(analysis::MakeChart(), name);
    frame::ApplyGraphColors(chart);
    chart->SetAltCoords(static_cast<int>(glchart::XMode::kDates));
    column->addWidget(chart, 1);
    link_.Add(*chart);
  }
  link_.AfterFollowing([this](CGlchartCtrl&) { glchart::AlignPlots(in_use_); });
}

void ChartStack::SetUp(const Settings& settings, const frame::ChannelList& channels, double now_s) {
  in_use_.assign(charts_.begin(), charts_.begin() + settings.components);
  in_use_.push_back(charts_.back());
  for (int c = 1; c < kVectorComponents; ++c) charts_[c]->setVisible(settings.IsVector());
  static_cast<QBoxLayout*>(layout())->setStretch(0, settings.IsVector() ? 1 : 2);

  const double step_days = (settings.monitoring ? settings.compression : 1) / kSecondsInDay / settings.rate_hz;
  const bool is_new_axis = step_days != step_days_ || settings.history != std::ssize(dates_);
  step_days_ = step_days;
  dates_.resize(settings.history);
  for (int i = 0; i < kCharts; ++i) {
    CGlchartCtrl& chart = *charts_[i];
    if (is_new_axis) {
      constexpr int kFewestStepsInView = 4;
      const analysis::Range whole{0, settings.history * step_days};
      chart.SetUporDelta(kFewestStepsInView * step_days);
      analysis::SetXAxis(chart, settings.history, whole, whole);
      chart.SetPx(settings.history);
    }
    SetMonitoring(chart, settings.monitoring);
    if (settings.view_spans[i] > 0) analysis::SetLevels(chart, {settings.view_bottoms[i], settings.view_spans[i]});
  }
  Label(settings, channels);
  if (is_new_axis) ShowDates(now_s);
}

void ChartStack::Label(const Settings& settings, const frame::ChannelList& channels) {
  for (int c = 0; c < kVectorComponents; ++c) {
    const frame::ChannelInfo& channel = channels[settings.channels[c]];
    SetReadouts(*charts_[c], channel.Title(), channel.unit);
    charts_[c]->setToolTip(ComponentName(settings, c));
  }
  SetReadouts(*charts_.back(), kProgram.title, {});
}

void ChartStack::CollectViews(Settings& settings) const {
  if (in_use_.empty()) return;
  for (int i = 0; i < kCharts; ++i) {
    settings.view_bottoms[i] = charts_[i]->Mathly();
    settings.view_spans[i] = charts_[i]->Mathdy();
  }
  for (int c = 0; c < kVectorComponents; ++c) {
    if (first_levels_[c] && first_levels_[c]->IsFitting(*charts_[c])) settings.view_spans[c] = 0;
  }
}

void ChartStack::JudgeLevels(const Settings& settings) {
  for (int c = 0; c < kVectorComponents; ++c) {
    // Earlier versions stored the first levels themselves, which nobody can have chosen for a hidden chart.
    const bool has_first_levels = settings.view_bottoms[c] == -1 && settings.view_spans[c] == 2;
    const bool is_unseen = settings.view_spans[c] == 0 || (c >= settings.components && has_first_levels);
    first_levels_[c] = is_unseen ? std::optional<analysis::FittedLevels>(std::in_place) : std::nullopt;
  }
}

void ChartStack::Show(const Curves& curves, bool auto_scale) {
  ShowDates(curves.last_time_s);
  for (int i = 0; CGlchartCtrl * chart : in_use_) {
    for (int curve = 0; const std::vector<float>& values : curves.charts[i++]) {
      chart->SetInd(curve++);
      chart->Paint(values);
    }
    if (auto_scale) chart->AutoScaleY();
  }
  for (std::size_t c = 0; c + 1 < in_use_.size(); ++c) {
    if (first_levels_[c]) first_levels_[c]->Fit(*in_use_[c]);
    if (curves.are_full) first_levels_[c].reset();
  }
  glchart::AlignPlots(in_use_);
}

void ChartStack::ShowDates(double last_time_s) {
  const double last = platform::ToOleDate(QDateTime::fromMSecsSinceEpoch(std::llround(last_time_s * 1000)));
  for (std::size_t i = 0; i < dates_.size(); ++i) dates_[i] = last - (dates_.size() - 1 - i) * step_days_;
  for (CGlchartCtrl* chart : in_use_) chart->AltDate(dates_);
}

}  // namespace qelora::eventtrigger
