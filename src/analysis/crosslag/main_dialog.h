#pragma once

#include <QLineEdit>
#include <QPushButton>
#include <optional>

#include "analysis/common/side_column.h"
#include "analysis/common/waiting_title.h"
#include "analysis/crosslag/correlation_chart.h"
#include "analysis/crosslag/correlogram_window.h"
#include "analysis/crosslag/held_curves.h"
#include "analysis/crosslag/remote.h"
#include "analysis/crosslag/worker.h"
#include "frame/instrument.h"
#include "frame/result_queue.h"

namespace qelora::crosslag {

/// The main window: the correlation, and beside it the buttons and the levels of both channels.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  // What the shell calls.
  void Validate(Settings& wanted) const override { crosslag::Validate(wanted); }
  void CollectSettings(Settings& settings) override { chart_->InWindPtr(settings.graph); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerFileMode(int reading) override;
  void OnServerStartFile(int start) override;
  void OnServerSetTime(float time_s) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OpenParameters() override;
  void OnClosing() override;
  void keyPressEvent(QKeyEvent* event) override;

  QWidget* NewSideColumn();
  /// Keeps the histories and the average under way, unless `earlier` was another measurement.
  void RenewWorker(const Description& earlier);
  void RenewCurves(const Description& earlier);
  void StartReading();
  void SetRunning(bool running);
  /// What "Старт" does.
  void Start();
  void RestartHeldCurves();
  void Show(const Estimate& estimate);
  void PaintCurves();
  void Save(const QString& path);

  CorrelationChart* const chart_ = new CorrelationChart;
  QPushButton* const stop_ = new QPushButton("Стоп");
  QLineEdit* const elapsed_ = analysis::NewReadout();
  analysis::WaitingTitle title_{*this};
  Description measured_;
  CorrelogramWindow flat_{*this, analysis::SpectrogramForm::kFlat, measured_, *chart_};
  CorrelogramWindow relief_{*this, analysis::SpectrogramForm::kRelief, measured_, *chart_};

  /// The reader's, while it runs.
  std::optional<Worker> worker_;
  frame::ResultQueue<Estimate> results_{frame::Delivery::kEvery, this, &MainDialog::Show};

  analysis::RowClock row_clock_;
  Correlation shown_;
  HeldCurves held_;
  ResultKind exported_ = ResultKind::kCount;
  bool running_ = true;
};

}  // namespace qelora::crosslag
