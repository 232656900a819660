#pragma once

#include <QScopedValueRollback>
#include <cmath>
#include <utility>

#include "frame/instrument.h"
#include "graphs/common/report_writer.h"
#include "graphs/common/scope_controls.h"
#include "graphs/common/time_base.h"

namespace qelora::graphs {

/// The remote commands that both oscilloscopes know.
enum ScopeCommand {
  kSetDecade = 4,
  kSetInterval = 5,
  kRecord = 6,
  kSendLength = 7,
  kSendTrace = 8,
  kStop = 127,
  kRun = 255,
};

/// The main dialog of an oscilloscope: the time base's controls, the stop button, the sweep on screen and its result
/// files. `Settings` has the members `interval_s`, `decade` and `update_index`.
template <typename Settings>
class ScopeDialog : public frame::Instrument<Settings> {
 protected:
  ScopeDialog(const frame::ProgramInfo& program, const ScopeWording& wording, const TableStyle& table)
      : frame::Instrument<Settings>(program),
        controls_(wording),
        file_prefix_(table.file_prefix),
        reports_(table, [this](const QString& path) { this->ShowSaveError(path); }) {
    this->setMinimumSize(kSmallestWindow);
    SetStopped(false);
    this->connect(controls_.interval, &QLineEdit::returnPressed, this, [this] { ApplyInterval(); });
    this->connect(controls_.apply, &QPushButton::clicked, this, [this] { ApplyInterval(); });
    this->connect(controls_.decade, &QComboBox::activated, this, [this](int decade) { ApplyInterval(decade); });
    this->connect(controls_.update, &QComboBox::activated, this,
                  [this](int index) { this->Edit([&](Settings& s) { s.update_index = index; }); });
    this->connect(controls_.stop, &QPushButton::clicked, this, [this] { SetStopped(!is_stopped_); });
    this->connect(controls_.record, &QPushButton::clicked, this, [this] {
      if (!sweep_.HasValues()) return this->ShowError(frame::kNoResultToSaveText);
      if (const auto path = frame::AskResultPath(this, {.prefix = file_prefix_})) reports_.Write(sweep_, path);
    });
    this->connect(controls_.exit, &QPushButton::clicked, this, &ScopeDialog::CloseForUser);
  }

  /// Takes what has been typed into the interval box, and shows the whole of the time axis again.
  void ApplyInterval(std::optional<int> decade = {}, std::optional<double> interval_s = {}) {
    const QScopedValueRollback applying(is_applying_interval_, true);
    const std::optional<double> typed_s = controls_.interval->TakeTyped();
    this->Edit([&](Settings& s) {
      s.decade = decade.value_or(s.decade);
      s.interval_s = interval_s.value_or(typed_s.value_or(double{s.interval_s}));
    });
  }
  bool IsApplyingInterval() const { return is_applying_interval_; }

  /// For `OnApplyParameters`.
  void ShowTimeBase(const QStringList& decades) {
    controls_.interval->ShowSeconds(this->settings().interval_s);
    ShowEntries(*controls_.decade, decades, this->settings().decade);
    controls_.update->setCurrentIndex(this->settings().update_index != 0);
  }

  /// For `OnApplyParameters`: makes the sweep on screen one of these channels, and returns its time base. While the
  /// display is stopped, the sweep stays as it was taken, whatever is chosen, and only another rate replaces it. A
  /// trace of another channel, rate or length begins as a gap, and that of one without a signal becomes one.
  const TimeBase& ShapeSweep(const TimeBase& base, std::span<const int> channels) {
    if (!is_stopped_ || sweep_.rate_hz != base.rate_hz) base_ = base;
    if (sweep_.rate_hz != base_.rate_hz || sweep_.Length() != base_.length) sweep_.traces.clear();
    sweep_.rate_hz = base_.rate_hz;
    const std::size_t kept = sweep_.traces.size();
    sweep_.traces.resize(channels.size());
    for (std::size_t i = 0; i < channels.size(); ++i) {
      const frame::ChannelInfo& channel = this->channels()[channels[i]];
      const bool goes_on = i < kept && sweep_.traces[i].channel.Ref() == channel.Ref() && channel.HasSignal();
      if (goes_on && !is_stopped_) sweep_.traces[i].channel.name = channel.name;
      if (goes_on || (i < kept && is_stopped_)) continue;
      sweep_.traces[i] = {channel, QList<float>(base_.length, NAN)};
    }
    return base_;
  }

  /// Replaces a trace of the sweep on screen. It keeps its length: samples are cut off, or a gap is added.
  void KeepTrace(int place, int channel, QList<float> samples) {
    Trace& trace = sweep_.traces[place];
    trace.channel = this->channels()[channel];
    if (!trace.channel.HasSignal()) samples.clear();  // They were read before it went away.
    if (const qsizetype missing = trace.samples.size() - samples.size(); missing > 0) {
      samples.append(QList<float>(missing, NAN));
    } else if (missing < 0) {
      samples.resize(trace.samples.size());
    }
    trace.samples = std::move(samples);
  }

  std::span<const float> SamplesOnScreen(int place) const { return sweep_.traces[place].samples; }

  bool IsStopped() const { return is_stopped_; }
  /// It has no effect while the stop button is greyed.
  void SetStopped(bool stopped) {
    if (!controls_.stop->isEnabled()) return;
    controls_.stop->setText(stopped ? "Старт" : "Стоп");
    // The sweep takes the interval that was chosen meanwhile.
    if (std::exchange(is_stopped_, stopped) && !stopped) this->Edit([](Settings&) {});
  }

  /// For `OnUnitEvent`. The host can fetch so many of the traces.
  void ObeyScopeCommand(const unit::UnitCommand& command, int offered_traces) {
    switch (command.code) {
      case kSetDecade:
        return ApplyInterval(command.Integer());
      case kSetInterval:
        return ApplyInterval({}, std::round(command.value * 1000) / 1000);
      case kRecord:
        if (!controls_.record->isEnabled()) return;
        if (!sweep_.HasValues()) return this->ShowError(frame::kNoResultToSaveText);
        return reports_.Write(sweep_);
      case kSendLength:
        this->unit().SendResult(sweep_.Length());
        return;
      case kSendTrace:
        this->unit().SendResults(SamplesOnScreen(std::clamp(command.Integer(), 0, offered_traces - 1)));
        return;
      case kStop:
      case kRun:
        return SetStopped(command.code == kStop);
    }
  }

  void OnServerStartFile(int) override {
    this->Reconfigure();  // First, since an edit would forget the channels that are now absent.
    SetStopped(false);
  }

  void OnClosing() override { reports_.Finish(); }

  const ScopeControls controls_;
  /// The sweep on screen.
  Sweep sweep_;

 private:
  const QString file_prefix_;
  /// Of the sweep on screen.
  TimeBase base_;
  bool is_stopped_ = false;
  bool is_applying_interval_ = false;
  ReportWriter reports_;
};

}  // namespace qelora::graphs
