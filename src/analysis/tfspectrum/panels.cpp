#include "analysis/tfspectrum/panels.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <cmath>
#include <utility>

#include "analysis/common/readout_texts.h"
#include "analysis/common/side_column.h"
#include "analysis/windows/chart_setup.h"
#include "dsp/arithmetic.h"
#include "dsp/statistics.h"

namespace qelora::tfspectrum {

GraphPanel::GraphPanel(const QString& name, const QString& title) : graph_(frame::Named(analysis::MakeChart(), name)) {
  constexpr int kMargin = 2;
  auto* group = new QGroupBox(title);
  auto* inside = new QVBoxLayout(group);
  inside->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
  inside->addWidget(graph_);
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(kMargin, 0, 0, kMargin);
  row->setSpacing(0);
  row->addWidget(group, 1);
  setFixedHeight(kHeight);
  hide();
}

TracePanel::TracePanel(const TraceControls::IntervalTaker& take_interval)
    : GraphPanel("trace", "Гетеродин. Результат фильтрации"), controls_(new TraceControls(*graph_, take_interval)) {
  constexpr activex::OleColor kImaginaryColor = 0x960000;
  layout()->addWidget(controls_);
  graph_->SetTextXAxis("с");
  graph_->FormatX("Время = %.1f с");
  graph_->SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
  graph_->SetNumber(2);
  graph_->SetInd(1);
  graph_->SetValid(1);
  graph_->SetClrGrf(kImaginaryColor);
}

void TracePanel::SetUnit(const QString& unit) {
  graph_->SetTextYAxis(unit);
  for (int curve = 0; const char* part : {"Re", "Im"}) {
    graph_->SetInd(curve++);
    graph_->FormatY(part + (" = " + analysis::LinearLevelFormat(unit)));
  }
}

void TracePanel::Restart() {
  controls_->SetRunning(true);
  needs_fitting_ = true;
}

void TracePanel::Show(const Trace& trace) {
  const int points = static_cast<int>(trace.re.size());
  if (graph_->Size() != points || graph_->Xend() != trace.seconds) {
    analysis::SetXAxis(*graph_, points, {0, trace.seconds}, {0, trace.seconds});
  }
  for (int curve = 0; const std::vector<float>* part : {&trace.re, &trace.im}) {
    graph_->SetInd(curve++);
    graph_->Paint(*part);
  }
  if (std::exchange(needs_fitting_, false)) graph_->AutoScaleY();
}

std::vector<float> ResonanceAverage(const activex::SpectrogramView& picture) {
  const auto row_at = [&](double time_s) { return static_cast<int>(std::lround(time_s / picture.RowStep())); };
  std::vector<float> sum(picture.Columns());
  for (int row = row_at(picture.TimeStart()); row <= row_at(picture.TimeStart() + picture.TimeSpan()); ++row) {
    const std::span<const float> levels = picture.Row(row);
    if (!levels.empty() && !std::isnan(levels.front())) dsp::Add(sum, levels);
  }
  const float highest = dsp::Maximum(sum).value;
  if (!std::isnormal(highest)) return {};
  dsp::Scale(sum, 1 / highest);
  return sum;
}

ResonancePanel::ResonancePanel() : GraphPanel("resonance", "Обработка резонансов") {
  constexpr analysis::Range kFirstLevels{0, 1.1};
  auto* side = new QWidget;
  analysis::LayOutSideColumn(*side,
                             {analysis::NewButton("resonance_scale", "Автомас.", [this] { graph_->AutoScaleY(); })});
  layout()->addWidget(side);
  graph_->SetTextXAxis("Гц");
  graph_->FormatY("Уровень = %.2f");
  analysis::SetLevels(*graph_, kFirstLevels);
}

void ResonancePanel::SetGeometry(const Geometry& geometry, int decimals) {
  const int points = geometry.GivesRows() ? geometry.RowLength() : 1;
  const analysis::Range band{geometry.FirstColumnHz(), geometry.RowLength() * geometry.BinWidthHz()};
  analysis::SetXAxis(*graph_, points, band, band);
  graph_->FormatX(QString::asprintf("Частота %%7.%df Гц", decimals));
}

}  // namespace qelora::tfspectrum
