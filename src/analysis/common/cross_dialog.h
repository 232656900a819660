#pragma once

#include <QMouseEvent>
#include <QTimer>
#include <concepts>

#include "analysis/common/analyser_chart.h"
#include "analysis/common/cross_side_panel.h"
#include "analysis/common/readout_texts.h"
#include "analysis/common/side_column.h"
#include "analysis/common/units.h"
#include "frame/instrument.h"
#include "frame/result_file.h"

namespace qelora::analysis {

/// The main window of a cross analyser: the chart, and beside it the buttons, the read-outs at its cursor and the
/// levels of the two channels. `Settings` has `channels` and `integration`.
template <typename Settings, std::derived_from<AnalyserChart> Chart>
class CrossDialog : public frame::Instrument<Settings> {
 public:
  /// The last completed average; zeros before the first.
  virtual const CrossSpectrum& spectrum() const = 0;

 protected:
  CrossDialog(const frame::ProgramInfo& info, const CrossSidePanel::Formats& formats)
      : frame::Instrument<Settings>(info), side_(new CrossSidePanel(formats)) {
    LayOutAnalyser(*this, chart_, side_);
    QObject::connect(side_->parameters, &QPushButton::clicked, this, [this] { this->OpenParameters(); });
    QObject::connect(side_->start, &QPushButton::clicked, this, [this] { SetRunning(true); });
    QObject::connect(side_->stop, &QPushButton::clicked, this, [this] { SetRunning(false); });
    QObject::connect(side_->record, &QPushButton::clicked, this, [this, prefix = info.name + QString("_")] {
      if (!has_result_) return this->ShowError(kNothingToSaveText);
      if (const std::optional path = frame::AskResultPath(this, {.prefix = prefix})) Save(*path);
    });
    // The read-outs follow the cursor also between two averages, and after "Стоп".
    QObject::connect(chart_, &Chart::MouseUp, this, &CrossDialog::ShowReadouts);
    timer_.callOnTimeout(this, &CrossDialog::OnTimer);
    timer_.start(kTimerPeriod);
  }

  /// "Старт" or "Стоп".
  virtual void SetProcessing(bool on) = 0;
  virtual void WriteResultFile(const QString& path) = 0;

  void Save(const QString& path) { has_result_ ? WriteResultFile(path) : this->ShowError(kNothingToSaveText); }

  /// `SetProcessing`, and the buttons show it.
  void SetRunning(bool running) {
    side_->stop->setChecked(!running);
    SetProcessing(running);
  }

  /// Draws a new `spectrum`, whose main curve this is.
  void ShowSpectrum(std::span<const float> levels) {
    chart_->Paint(levels);
    ShowReadouts();
  }

  const frame::ChannelInfo& Channel(int side) const { return this->channels()[this->settings().channels[side]]; }
  QString PairTitle() const { return Channel(0).Title() + "-" + Channel(1).Title(); }
  QString LinearUnit() const { return CrossUnit(Channel(0).unit, Channel(1).unit, this->settings().integration); }

  Chart* const chart_ = new Chart;
  /// Whether `spectrum` was measured, and on the present channels.
  bool has_result_ = false;

 private:
  static constexpr std::chrono::milliseconds kTimerPeriod{100};

  void mouseReleaseEvent(QMouseEvent* event) override {
    if (event->button() == Qt::RightButton && !chart_->geometry().contains(event->pos())) this->OpenParameters();
  }

  void OnTimer() {
    ShowReadouts();
    for (const int side : {0, 1}) side_->levels[side]->SetLevel(this->port().CurLevel(this->settings().channels[side]));
  }

  void ShowReadouts() {
    const auto point = static_cast<std::size_t>(chart_->Px());
    if (point < spectrum().Points()) side_->Show(spectrum()[point]);
  }

  CrossSidePanel* const side_;
  QTimer timer_;
};

}  // namespace qelora::analysis
