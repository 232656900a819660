#pragma once

#include <memory>

#include "generators/common/main_window.h"
#include "generators/common/shocks/engine/series_law.h"
#include "generators/common/shocks/profile_editor.h"
#include "generators/common/shocks/shock_list.h"

class QCheckBox;

namespace qelora::shaker {

/// What both shock programs have alike. `program` names the log, and `extension` is that of the profiles.
Program ShockProgramOf(const QString& test_name, const QString& program, const QString& extension);

/// Refuses a start for a profile that cannot be run.
JournalEntry NoProfileEntry(int clause);

/// The main window of a shock program: indicators, the chart of the response, and the results of a series.
class ShockWindow : public MainWindow {
 protected:
  struct Captions {
    QString velocity;
    QString displacement;
    QString voltage;
  };
  /// The frequencies that the chart of the response shows.
  struct Band {
    double low_hz;
    double high_hz;
    QString x_format;
  };

  ShockWindow(const Program& program, const Captions& captions);

  /// The last call of a program's constructor. A start that finds that the profile cannot run cites the clause.
  void AddWindows(ShockProfileEditor* editor, std::function<bool()> can_run, int profile_clause, QDialog* spectrum,
                  QDialog* report, const ShockListStyle& list_style);

  // The program's hooks.

  /// The profile as it is now; `device` is the name of the control channel's module.
  virtual SeriesFacts Describe(const QString& device) const = 0;
  /// What a shock of the profile takes at least, on a control channel in that unit.
  virtual PeakMotion LeastMotion(const QString& unit) const = 0;
  /// The journal's row about it.
  virtual QString ProfileText() const = 0;
  virtual Band ResponseBand() const = 0;
  /// Keeps that profile as the one that the results belong to.
  virtual void KeepProfile() = 0;
  /// Of the profile that was kept, if it prescribes one.
  virtual std::vector<float> RequiredPulse() const { return {}; }
  /// The time view of the main chart.
  virtual void SetUpShockChart() = 0;
  virtual void DrawShock() = 0;
  /// The results hold it as their last one.
  virtual void OnShockCounted() {}

  // For the program's own use.

  /// Refuses an amplitude beyond the shaker's, which a project may bring along, and a shock that takes more velocity or
  /// displacement than the shaker has.
  std::optional<JournalEntry> CheckTest() const override;
  /// Clears the results for a new test.
  SeriesSetup BeginSeries();
  void OnProfileChanged();
  void ShowUnit(const QString& unit);

  const Series& series() const { return series_; }
  /// Of those that a test would have now.
  std::optional<CHANNELINFO> ControlChannel() const;
  /// Of the control channel, or else the one at which tests run.
  double InputRate() const { return input_rate_hz_; }

 private:
  using Lamp = activex::CLampctlCtrl;

  void OnIdle() final;
  void OnTestNamed() final;

  void BuildIndicators(const Captions& captions);
  SeriesFacts CurrentFacts() const;
  void ResetSeries();
  void ShowProgress(const SeriesProgress& progress);
  void ShowStatus(const SeriesFacts& facts, const SeriesStatus& status);
  void RefreshStatus();
  void SetUpResponseChart();
  void DrawResponse(const InverseResponse& response);

  Series series_{};
  /// The last one that counted a shock, once another project has been opened. The table keeps it until a test starts.
  Series listed_{};
  /// What the last look at the set-up found.
  std::optional<CHANNELINFO> control_;
  double input_rate_hz_ = kInputRateHz;
  QString device_;
  /// Whether the indicators tell of the test, or of a profile that has been changed since.
  bool shows_test_ = false;

  ShockProfileEditor* editor_ = nullptr;
  int profile_clause_ = 0;
  ShockList* list_ = nullptr;
  IndicatorGroup* process_;
  TransferFields transfer_;
  Lamp* required_;
  Lamp* acceleration_;
  Lamp* velocity_;
  Lamp* displacement_;
  Lamp* voltage_;
  Lamp* shocks_done_;
  Lamp* shock_count_;
  QCheckBox* counts_down_;

  frame::ResultQueue<ShockSpectra> spectra_{frame::Delivery::kLatest,
                                            [this](const ShockSpectra& spectra) { series_.results.spectra = spectra; }};
  std::unique_ptr<SpectrumWorker> spectrum_worker_;
};

}  // namespace qelora::shaker
