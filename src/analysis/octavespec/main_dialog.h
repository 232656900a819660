#pragma once

#include <QTimer>
#include <optional>
#include <vector>

#include "analysis/bands/analyser/band_reader.h"
#include "analysis/octavespec/remote.h"
#include "analysis/octavespec/side_panel.h"
#include "analysis/octavespec/spectrum.h"
#include "analysis/octavespec/spectrum_chart.h"
#include "analysis/windows/child_windows.h"
#include "frame/instrument.h"

namespace qelora::octavespec {

/// The window of the fractional-octave analyser.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  /// The levels of a completed average, and where it ends.
  struct Row {
    std::vector<float> levels;
    double end_s;
  };

  void Validate(Settings& settings) const override { octavespec::Validate(settings); }
  void CollectSettings(Settings& settings) override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerStartFile(int start) override;
  void OnServerSetTime(float time_s) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void mousePressEvent(QMouseEvent* event) override;

  /// False, with the old spectrum left in place, when the filter file cannot be loaded.
  bool RenewSpectrum(const SpectrumPlan& plan);
  void RenewLevels(const Settings& previous, bool is_new_spectrum);
  void RenewChart(frame::SettingsSource source);
  void RenewIntegralScale();
  void RenewChildWindows();
  /// True when the user applied more than a comment.
  bool EditParameters();

  void Start();
  void Stop();
  /// On the reader's thread.
  void OnStep(const analysis::BandReader::Step& step);
  void RestartHolding();
  /// Replaces those of the last result and of the waiting ones. The reader stands still.
  void TakeHeldCurves();

  void Show(const Result& result);
  void ShowLevels();
  void ShowRow(const Row& row);
  void AnswerHost();
  void Save(const QString& path);

  const frame::ChannelInfo& channel() const { return channels()[settings().channel]; }
  std::span<const double> Frequencies() const { return spectrum_->bank().Frequencies(); }
  QString Title() const;
  QString LevelUnit() const;

  SpectrumChart* chart_ = new SpectrumChart;
  SidePanel* side_ = new SidePanel;
  analysis::ChildWindows windows_{analysis::Analyser::kOctavespec, *this, *chart_};
  QTimer input_level_timer_;
  /// Runs while the analysis is stopped: a host then still gets the last result.
  QTimer repeat_timer_;

  analysis::BandReader bands_{reader(), port()};
  // The reader's; the window changes them only while that stands still.
  std::optional<Spectrum> spectrum_;
  Levels levels_;
  frame::ResultQueue<Result> results_{frame::Delivery::kEvery, this, &MainDialog::Show};
  /// For the histories, which a new interval of the collected curves does not interrupt.
  frame::ResultQueue<Row> rows_{frame::Delivery::kEvery, this, &MainDialog::ShowRow};

  Result shown_;
  frame::SignalRef measured_;
  std::vector<float> norm_;
  Command host_request_ = Command::kSendNothing;
};

}  // namespace qelora::octavespec
