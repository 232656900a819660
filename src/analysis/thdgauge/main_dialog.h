#pragma once

#include <QCheckBox>
#include <QPushButton>
#include <atomic>
#include <limits>
#include <optional>

#include "analysis/thdgauge/distortion.h"
#include "analysis/thdgauge/harmonics_table.h"
#include "analysis/thdgauge/period_views.h"
#include "analysis/thdgauge/settings.h"
#include "analysis/windows/number_edit.h"
#include "frame/instrument.h"
#include "frame/result_channel.h"

namespace qelora::thdgauge {

/// The distortion analyser's window.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  static constexpr double kNoResult = std::numeric_limits<double>::quiet_NaN();

  /// All that decides the results. While it stays the same the measurement goes on, whatever else changes.
  struct Subject {
    dataport::ChannelRef channel = {};
    QString name = {};
    float rate_hz = 0;
    double threshold = 0;
    int decade = 0;
    double interval_s = 0;

    bool operator==(const Subject&) const = default;
  };

  // What the shell calls.
  void Validate(Settings& settings) const override;
  void CollectSettings(Settings& settings) override { graphs_->StoreView(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerModify(int reason) override;
  void OnServerFileMode(int reading) override;
  void OnServerStartFile(int start) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OpenParameters() override;
  void OnClosing() override { polar_.Close(); }

  QWidget* NewSideColumn();
  Subject WantedSubject() const;
  void StartMeasuring();
  /// Whether the channel is not the one that was measured, nor that one listed again, as when its program was
  /// restarted. Another program's result under another name is of other signals.
  bool IsOtherChannel() const;
  /// Another channel is never given the results of the last one.
  void ForgetResults();
  void DescribeGraphs();
  void ApplyInterval();
  void SetHolding(bool holding);

  /// Runs on the reader's thread.
  void Measure(const frame::Block& block);
  void Show(const Distortion& result);
  void NoteMeasuredChannel();
  void Save(const QString& path);

  const frame::ChannelInfo& channel() const { return channels()[settings().channel]; }

  PeriodGraphs* graphs_ = new PeriodGraphs([this] { OpenParameters(); });
  HarmonicsTable* table_ = new HarmonicsTable;
  analysis::NumberEdit* interval_ = new analysis::NumberEdit("interval");
  QPushButton* stop_ = new QPushButton("Стоп");
  QCheckBox* decibels_ = new QCheckBox("Лин./Лог.");
  PolarWindow polar_{*this};

  // The reader's, while it runs.
  std::optional<DistortionMeter> meter_;
  frame::ResultChannel published_{port()};
  double last_coefficient_ = kNoResult;
  std::atomic<bool> holding_ = false;

  frame::ResultQueue<Distortion> results_{frame::Delivery::kLatest, this, &MainDialog::Show};
  /// Its coefficient is `kNoResult` until the chosen channel has one.
  Distortion shown_{.coefficient = kNoResult};
  /// What `shown_` was measured on.
  ReportFacts shown_facts_ = {};
  Subject measured_;
};

}  // namespace qelora::thdgauge
