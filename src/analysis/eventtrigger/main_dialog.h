#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "analysis/eventtrigger/chart_stack.h"
#include "analysis/eventtrigger/detection_channel.h"
#include "analysis/eventtrigger/event_file.h"
#include "analysis/eventtrigger/event_list.h"
#include "analysis/eventtrigger/remote.h"
#include "frame/calc_queue.h"
#include "frame/instrument.h"

class QCheckBox;
class QLineEdit;
class QPushButton;

namespace qelora::activex {
class CLevelbarCtrl;
}

namespace qelora::eventtrigger {

/// The event detector's window. It leads settings to the worker, and the worker's events to the list, the analysis,
/// the files and the unit host.
class CEventsDetectionDlg : public frame::Instrument<Settings> {
 public:
  CEventsDetectionDlg();

 private:
  // What the shell calls.
  void Validate(Settings& wanted) const override;
  void CollectSettings(Settings& settings) override { charts_->CollectViews(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerModify(int reason) override;
  void OnServerStartFile(int start) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OpenParameters() override;
  void OnClosing() override;

  QWidget* NewSideColumn();
  void RefuseSignal();
  void ShowSettings();
  void ReportToHost();
  /// Whether the detector is still on its channels, whatever has become of the others, or the user has stopped it.
  bool CanGoOn();
  /// The channels in use.
  std::span<const std::int32_t> Signal() const { return std::span(settings().channels).first(settings().components); }
  std::vector<frame::SignalRef> SignalRefs() const;
  /// For the next event files, when channels may have been renamed.
  void RenewNames();
  /// Whether the signal's time has been set back, so that the reader would wait in vain.
  bool HasClockGoneBack();

  // Running.
  void StartMeasurement();
  void StopMeasurement();
  void ToggleMeasurement();
  void SetFrozen(bool frozen);
  /// On the reader's thread.
  void ProcessDataBlock(frame::Block& block);
  /// To the window and the writing thread; on the reader's thread, or while that stands still.
  void HandOver(Results results);
  /// On the writing thread.
  void OnFileDone(const WriteOutcome& outcome);

  // Results.
  void ShowEvent(const EventNotice& notice);
  void ShowCurves(const Curves& curves);
  void ShowProgress(double warm_up_s);
  void ShowFile(const std::optional<EventRow>& row);

  ChartStack* charts_ = new ChartStack;
  EventList* list_;
  QPushButton* start_stop_ = nullptr;
  QPushButton* pause_ = nullptr;
  QCheckBox* auto_scale_ = nullptr;
  QLineEdit* countdown_ = nullptr;
  std::array<activex::CLevelbarCtrl*, kVectorComponents> levels_ = {};

  /// While the program follows a change of the server's list.
  bool may_go_on_ = false;
  /// The last settings with which the detector could run.
  Settings active_;
  /// For which the detector was started last.
  std::vector<frame::SignalRef> signal_;
  /// Whether it starts by itself as soon as its channels can be measured.
  bool awaits_signal_ = true;
  bool is_on_record_ = false;
  PendingSettings pending_;
  bool running_ = false;
  bool frozen_ = false;
  std::int64_t analysed_events_ = 0;

  // The reader's while it runs.
  std::unique_ptr<Worker> worker_;
  /// That of the live signal while a record is open: what it has monitored may be days long, and goes on afterwards.
  std::unique_ptr<Worker> live_worker_;
  std::vector<frame::SignalRef> live_signal_;
  CWriterDTU writer_;
  std::optional<DetectionChannel> detection_channel_;

  frame::ResultQueue<EventNotice> events_{frame::Delivery::kEvery, this, &CEventsDetectionDlg::ShowEvent};
  frame::ResultQueue<Curves> curves_{frame::Delivery::kLatest, this, &CEventsDetectionDlg::ShowCurves};
  frame::ResultQueue<double> progress_{frame::Delivery::kLatest, this, &CEventsDetectionDlg::ShowProgress};
  /// Empty for a file that has failed.
  frame::ResultQueue<std::optional<EventRow>> files_{frame::Delivery::kEvery, this, &CEventsDetectionDlg::ShowFile};
  frame::CalcQueue<EventRecord, EventAnalysis> analyses_{
      "Поток Calc", frame::Delivery::kEvery, AnalyseEvent,
      [this](const EventAnalysis& analysis) { list_->Insert(analysis); }};
  CThreadDTU file_thread_{[this](const WriteOutcome& outcome) { OnFileDone(outcome); }};
};

}  // namespace qelora::eventtrigger
