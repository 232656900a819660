#include "analysis/modalscope/spectrum_window.h"

#include <QCheckBox>
#include <QGridLayout>
#include <algorithm>

#include "analysis/common/readout_texts.h"
#include "frame/controls.h"
#include "platform/format_literal.h"

namespace qelora::modalscope {

SpectrumWindow::SpectrumWindow(frame::CDialog_QEL& host)
    : FloatingWindow(host),
      shock_spectra_(frame::Named(new QCheckBox("Ударный спектр"), "shock_spectra")),
      decibels_(frame::Named(new QCheckBox("Лог. масшт.", this), "decibels")),
      analyses_(
          "Спектр", frame::Delivery::kLatest,
          [](const Job& job) { return Outcome(job.first, AnalyseResonances(job.second)); },
          [this](const Outcome& outcome) { Show(outcome); }) {
  constexpr QSize kFirstSize{1060, 560};
  constexpr double kLevelLimit = 1e7;
  setObjectName("spectrum_window");
  setWindowTitle("Спектр модального анализа");
  auto* view = new QWidget;
  auto* grid = new QGridLayout(view);
  grid->setContentsMargins({});
  grid->setColumnStretch(0, 1);
  for (const Side side : kSides) {
    charts_[side].SetUporNis(-kLevelLimit);
    charts_[side].SetUporVerh(kLevelLimit);
    charts_[side].FormatX("Частота= %7.2fГц");
    charts_[side].FormatY("Уровень %7.4f");
    ResonanceList* list = lists_[side] = frame::Named(new ResonanceList([this] { WriteResonanceFile(); }),
                                                      side == kReference ? "reference_list" : "measured_list");
    connect(list, &QTableWidget::cellDoubleClicked, this,
            [this, list](int row) { MoveCursorsTo(list->Number(row, 0)); });
    grid->addWidget(&charts_[side], side, 0);
    grid->addWidget(list, side, 1);
  }
  SetView(view);
  AddButton("save", "Запись", [this] { WriteCurvesFile(); });
  AddButton("response", "АФЧХ", [this] { ShowResponseWindow(); });
  AddControl(shock_spectra_);
  connect(shock_spectra_, &QCheckBox::clicked, this, &SpectrumWindow::AnalyseAgain);
  decibels_->hide();
  resize(kFirstSize);
}

void SpectrumWindow::Analyse(const Source& source, AnalysisRequest request) {
  job_.emplace(source, std::move(request));
  AnalyseAgain();
}

void SpectrumWindow::AnalyseAgain() {
  if (!job_) return;
  setWindowTitle("Спектр : обработка...");
  job_->second.wants_shock_spectra = shock_spectra_->isChecked();
  job_->second.wants_response = response_window_ != nullptr;
  analyses_.Submit(*job_);
}

void SpectrumWindow::OnClosed() {
  job_.reset();
  if (response_window_) response_window_->Close();
}

void SpectrumWindow::Show(const Outcome& outcome) {
  std::tie(source_, analysis_) = outcome;
  if (analysis_.natural_frequencies_hz) {
    charts_.SetFrequencies(*analysis_.natural_frequencies_hz, analysis_.rate_hz);
  } else {
    charts_.SetLines(static_cast<int>(analysis_.spectra[kReference].size()), analysis_.rate_hz);
  }
  for (const Side side : kSides) {
    const frame::ChannelInfo& channel = source_.channels[side];
    glchart::CGlchartCtrl& chart = charts_[side];
    chart.SetReference(channel.reference);
    chart.FormatY(platform::AsLiteral(channel.name) + ' ' +
                  analysis::LinearLevelFormat(platform::AsLiteral(channel.unit)));
    chart.Paint(analysis_.spectra[side]);
    charts_.FitLevels(side);
    lists_[side]->Show(analysis_.resonances[side]);
  }
  if (analysis_.response) response_window_->Show(source_, analysis_.rate_hz, *analysis_.response);
  setWindowTitle("Спектр");
}

void SpectrumWindow::MoveCursorsTo(double frequency_hz) {
  const auto& natural = analysis_.natural_frequencies_hz;
  const int lines = static_cast<int>(analysis_.spectra[kReference].size());
  const auto point = natural ? std::ranges::lower_bound(*natural, frequency_hz) - natural->begin()
                             : static_cast<int>(frequency_hz / (analysis_.rate_hz / 2) * (lines - 1)) + 1;
  for (const Side side : kSides) charts_[side].SetPx(static_cast<int>(point));
}

void SpectrumWindow::ShowResponseWindow() {
  if (!response_window_) {
    response_window_ = std::make_unique<AFCH>(host());
    AnalyseAgain();
  }
  response_window_->Open();
}

void SpectrumWindow::WriteCurvesFile() {
  const QString text = SpectraText(source_, analysis_, decibels_->isChecked());
  SaveAs(DialogFor("mdsc_"), [&](const QString& path) { return WriteResultFile(path, text); });
}

void SpectrumWindow::WriteResonanceFile() {
  const QString text = ResonancesText(source_, {lists_[kReference]->Dump(), lists_[kMeasured]->Dump()});
  SaveAs(DialogFor("Frequency_", "Записать резонансные частоты и добротности в файл"),
         [&](const QString& path) { return WriteResultFile(path, text); });
}

}  // namespace qelora::modalscope
