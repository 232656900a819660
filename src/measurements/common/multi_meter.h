#pragma once

#include <QTimer>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "frame/instrument.h"

namespace qelora::measurements {

inline constexpr char kAveragingText[] = "Переходим на усреднение с кодом = %1";

/// All in which one `MultiMeter` differs from another.
struct MultiMeterTraits {
  /// The measurement rests so long after the server's last change, and after the host's last command for a record.
  std::chrono::milliseconds settling_time;
  std::chrono::milliseconds command_pause;
  /// The journal line for another current record; "%1" is its index.
  const char* selected_text;
  /// The journal line for another averaging outside the multi-channel mode; "%1" is its code.
  const char* single_averaging_text = kAveragingText;
  /// Whether the first record enters the multi-channel mode with its settings, and not with the defaults.
  bool keeps_first_record = false;
};

/// What new settings mean for the current record.
enum class Change {
  kNothing,
  kEngine,   ///< It starts afresh; other records go on.
  kRestart,  ///< All records start afresh.
};

/// The main dialog of a meter that measures one channel, or many when its unit host asks for that. Each channel has a
/// record with its own `Engine`. The window and `settings()` always speak of the current record, so the user's edits
/// and the host's commands take the same road in both modes. See docs/formats/multi-channel.md.
///
/// `Settings` has the fields `channel` and `averaging`; `Engine` names its `Reading`.
template <typename Settings, typename Engine>
class MultiMeter : public frame::Instrument<Settings> {
 protected:
  using Reading = typename Engine::Reading;
  using Averaging = decltype(Settings::averaging);

  struct Record {
    Settings settings{};
    /// In the multi-channel mode; none while the record has no channel.
    std::optional<frame::ChosenChannels> chosen;
    /// Whether it has only been given channels of the record that is being played.
    bool lasts_as_playback = false;
    /// As it was last listed.
    frame::ChannelInfo channel{.is_away = true};
    /// The channel's place in the server's list; -1 while it is away.
    int index = -1;
    /// The channel's `ShifLevel`, as it was last seen.
    float shift = 0;
    /// What was measured from the last start on.
    frame::SignalRef started;
    bool stopped = false;
    std::unique_ptr<Engine> engine;

    bool HasChannel() const { return channel.id != frame::kUnknownChannelId; }
  };

  /// The next block of one record, and the reading that it has completed, if any.
  struct Job {
    int record;
    Engine& engine;
    frame::ChannelRecord& block;
    std::optional<Reading> reading;
  };

  MultiMeter(const frame::ProgramInfo& info, const MultiMeterTraits& traits)
      : frame::Instrument<Settings>(info), traits_(traits), channel_fields_(info.settings.channels) {
    CreateRecords(1);
    restart_.setSingleShot(true);
    restart_.callOnTimeout(this, &MultiMeter::Restart);
  }

  virtual bool CanMeasure(const frame::ChannelInfo& /*channel*/) const { return true; }
  /// Copies what each record has for itself, apart from the channel.
  virtual void CopyRecordSettings(const Settings& from, Settings& to) const { to.averaging = from.averaging; }
  virtual std::unique_ptr<Engine> MakeEngine(const Settings& settings, const frame::ChannelInfo& channel) const = 0;
  virtual frame::StartRule StartRule() const = 0;

  /// Runs on the reader's thread, for every block of every record.
  virtual std::optional<Reading> Measure(Engine& engine, frame::ChannelRecord& block) = 0;
  /// The same for all blocks of one step, for a meter that is faster when it has them together.
  virtual void MeasureAll(std::span<Job> jobs) {
    for (Job& job : jobs) job.reading = Measure(job.engine, job.block);
  }
  /// The values that the host gets for a reading of a record with these settings.
  virtual std::vector<float> ValuesForHost(const Reading& reading, const Settings& settings) const = 0;
  /// Gets every reading of the current record, in order.
  virtual void ShowReading(const Reading& reading) = 0;
  /// The last reading no longer stands for the current record.
  virtual void ClearReading() = 0;
  virtual void ShowSettings() = 0;

  bool IsMultiChannel() const { return multi_channel_; }
  const Record& record() const { return records_[current_]; }

  void ChooseChannel(int channel) {
    if (multi_channel_) {
      GiveChannel(records_[current_], channel);
      return this->RequestApply(this->settings());
    }
    Settings wanted = this->CollectedSettings();
    wanted.channel = channel;
    if constexpr (requires { wanted.channel_id; }) wanted.channel_id = frame::kUnknownChannelId;
    // A block without identities also chooses a channel that has only stood in for another one until now. One that has
    // left the list stays chosen.
    frame::ChosenChannels chosen = this->chosen();
    if (!this->channels()[channel].has_left) chosen.Restore({{channel, frame::kUnknownChannelId}});
    this->RequestApply(wanted, this->channels(), chosen);
  }

  void ChooseAveraging(int code) {
    this->Edit([&](Settings& s) { s.averaging = Averaging{code}; });
  }

  /// For `OnApplyParameters`: gives the settings to the current record, and shows them. It sees another channel itself.
  void ApplyToRecord(Change change, frame::SettingsSource source) {
    Record& current = records_[current_];
    const Settings before = std::exchange(current.settings, this->settings());
    const dataport::ChannelRef former = current.channel.Ref();
    const bool is_disturbed = FollowChannels();
    if (multi_channel_) LoadRecordSettings();

    const bool is_other = current.channel.Ref() != former;
    const bool is_chosen = source != frame::SettingsSource::kDefaults && source != frame::SettingsSource::kServer;
    if (is_other && is_chosen && current.HasChannel()) {
      this->ReportMessage("Переходим на канал - " + current.channel.name);
    }
    if (is_other || !IsMeasurable(current) || current.channel.is_valueless) ClearReading();
    if (current.settings.averaging != before.averaging) {
      Journal(multi_channel_ ? kAveragingText : traits_.single_averaging_text,
              static_cast<int>(current.settings.averaging));
    }
    ShowSettings();

    // What else happens beside the measurement does not disturb it: a pause of the modules is a gap in the signal,
    // which the engines see themselves.
    if (is_disturbed && source == frame::SettingsSource::kServer) return Interrupt();
    if (is_disturbed) change = Change::kRestart;
    if (change == Change::kNothing) return;
    if (!multi_channel_) return Restart();
    change == Change::kEngine ? RenewEngine(current) : RestartAfter(traits_.command_pause);
  }

  /// Serves the commands for records, and those for the channel and the averaging.
  void OnUnitEvent(const unit::UnitCommand& command) override {
    const int value = command.Integer();
    if (command.code == kSetChannel) return ChooseChannel(value);
    if (command.code == kSetAveraging) return ChooseAveraging(value);
    if (!multi_channel_) {
      if (command.code == kEnterMultiChannel && value > 0) EnterMultiChannel(value);
      return;
    }
    if (command.code == kSelectRecord) SelectRecord(value);
    if (command.code == kStopRecord) SetStopped(value, true);
    if (command.code == kStartRecord) SetStopped(value, false);
    if (command.code == kAddRecord) AddRecord(value);
  }

  void OnServerModify(int reason) override {
    if (reason == server::kRebuiltBySeek) Interrupt();
    this->Reconfigure();
  }
  void OnServerFileMode(int) override { BeginAnew(); }
  void OnServerStartFile(int) override { BeginAnew(); }

  void KeepChosen(frame::ChannelList& present) const override {
    frame::Instrument<Settings>::KeepChosen(present);
    for (const Record& record : records_) {
      if (record.chosen) record.chosen->KeepIn(present);
    }
  }

 private:
  enum Command {
    kAddRecord = -5,
    kStartRecord = -4,
    kStopRecord = -3,
    kSelectRecord = -2,
    kEnterMultiChannel = -1,
    kSetChannel = 0,
    kSetAveraging = 1,
  };

  struct Result {
    int record;
    Reading reading;
  };

  /// A record begins or ends. Another program's result is the same channel then, but of other signals.
  void BeginAnew() {
    OnServerModify(server::kRebuiltBySeek);
    ClearReading();
  }
  void Journal(const QString& text, int number) const { this->ReportMessage(text.arg(number)); }
  bool IsRecord(int index) const { return index >= 0 && index < std::ssize(records_); }
  bool IsMeasurable(const Record& record) const { return record.index >= 0 && CanMeasure(record.channel); }

  void CreateRecords(int count) {
    this->multi_reader().Create(count, std::bind_front(&MultiMeter::OnBlock, this), [this] { MeasureStep(); });
    results_.Clear();
    records_ = std::vector<Record>(count);
  }

  void EnterMultiChannel(int count) {
    multi_channel_ = true;
    this->LeaveChannelsToProgram();
    CreateRecords(std::min(count, frame::CThreadDataportmulti::kMostRecords));
    if (traits_.keeps_first_record) records_.front().settings = this->settings();
    for (Record& record : records_) record.settings.channel = -1;
    Journal("Многоканальный режим работы программы. Кол-во каналов = %1", count);
    ShowRecord(0);
  }

  void SelectRecord(int index) {
    if (!IsRecord(index) || index == current_) return;
    Journal(traits_.selected_text, index);
    ShowRecord(index);
  }

  void SetStopped(int index, bool stopped) {
    RestartAfter(traits_.command_pause);
    if (!IsRecord(index)) return;
    records_[index].stopped = stopped;
    Journal(stopped ? "Остановка канала с индексом = %1" : "Запуск канала с индексом = %1", index);
  }

  void AddRecord(int channel) {
    RestartAfter(traits_.command_pause);
    if (this->multi_reader().AddChannel(-1) == frame::CThreadDataportmulti::kListFull) return;
    GiveChannel(records_.emplace_back(), channel);
    const int index = static_cast<int>(std::ssize(records_)) - 1;
    FollowChannel(index);
    Journal("Добавление канала - %1", channel);
    ShowRecord(index);
  }

  /// The channel at that place in the server's list, if there is one.
  void GiveChannel(Record& record, int channel) {
    this->RefreshChannels();
    record.stopped = false;
    if (!this->port().ChannelId(channel)) return record.chosen.reset();
    const bool is_played = this->channels().IsRecord();
    record.lasts_as_playback = is_played && (!record.chosen || record.lasts_as_playback);
    if (!record.chosen) record.chosen.emplace(channel_fields_);
    Settings wanted = record.settings;
    wanted.channel = channel;
    if constexpr (requires { wanted.channel_id; }) wanted.channel_id = frame::kUnknownChannelId;
    record.chosen->Take(wanted, this->channels(), frame::SettingsSource::kProgram);
  }

  void ShowRecord(int index) {
    current_ = index;
    this->multi_reader().SelectRecord(index);
    LoadRecordSettings();
    ClearReading();
    ShowSettings();
  }

  void LoadRecordSettings() {
    this->EditWithoutApply([this](Settings& s) {
      s.channel = record().settings.channel;
      CopyRecordSettings(record().settings, s);
    });
  }

  /// Finds the records' channels in the present list. True when an engine cannot go on.
  bool FollowChannels() {
    this->multi_reader().ResolveChannels();
    bool is_disturbed = false;
    for (int i = 0; i < std::ssize(records_); ++i) is_disturbed |= FollowChannel(i);
    return is_disturbed;
  }

  bool FollowChannel(int index) {
    Record& record = records_[index];
    if (multi_channel_) {
      if (record.lasts_as_playback && !this->channels().IsRecord()) record.chosen.reset();
      record.settings.channel = -1;
      if (record.chosen) record.chosen->Place(record.settings, this->channels());
    }
    const frame::ChannelInfo& listed = this->channels()[record.settings.channel];
    const frame::ChannelInfo before = record.channel;
    const bool was_present = record.index >= 0;
    record.index = listed.own || listed.is_away ? -1 : record.settings.channel;
    // The program's own channel stands for one that has left the list.
    if (!listed.own || before.from_record) {
      record.channel = listed;
    } else {
      record.channel.is_away = true;
    }
    const bool is_other = record.channel.Ref() != before.Ref();
    if (is_other) {
      this->multi_reader().SelectRecord(index);
      this->multi_reader().SetChannel(record.settings.channel);
      this->multi_reader().SelectRecord(current_);
    }
    return HasNewShift(record) || is_other || was_present != (record.index >= 0) ||
           record.channel.rate_hz != before.rate_hz || record.channel.Scale() != before.Scale();
  }

  /// True when what is subtracted from the channel's samples has changed since the last call. The signal then jumps.
  bool HasNewShift(Record& record) {
    if (this->port().ChannelId(record.index) != record.channel.id) return false;
    const float shift_before = std::exchange(record.shift, this->port().ShifLevel(record.index));
    return record.shift != shift_before;
  }

  void RenewEngine(Record& record) {
    record.engine = IsMeasurable(record) && !record.stopped ? MakeEngine(record.settings, record.channel) : nullptr;
  }

  void RestartAfter(std::chrono::milliseconds pause) {
    this->multi_reader().Pause();
    restart_.start(pause);
  }

  /// For a break in a signal, across which the waiting results may have been measured.
  void Interrupt() {
    RestartAfter(traits_.settling_time);
    results_.Clear();
  }

  void Restart() {
    frame::CThreadDataportmulti& reader = this->multi_reader();
    restart_.stop();
    reader.Pause();
    results_.Clear();
    bool has_new_scale = false;
    for (int i = 0; i < std::ssize(records_); ++i) {
      Record& record = records_[i];
      RenewEngine(record);
      record.engine ? reader.EnableRecord(i) : reader.DisableRecord(i);
      const frame::SignalRef before = std::exchange(record.started, record.channel.Signal());
      if (before.channel != record.started.channel || before.scale == record.started.scale) continue;
      has_new_scale = true;
      if (i == current_) ClearReading();  // It would pass for one in the new unit.
    }
    frame::StartRule rule = StartRule();
    // The nearest whole second, or ten, may lie before the new scale. A record has its scale from the start.
    const bool may_lie_before = has_new_scale && !this->channels().IsRecord();
    if (may_lie_before && rule != frame::StartRule::kTenth) rule = frame::StartRule::kNextSecond;
    reader.SyncTime(record().index, rule);
    reader.Resume();
  }

  void OnBlock(frame::ChannelRecord& block, int index) {
    if (Engine* engine = records_[index].engine.get()) jobs_.push_back({index, *engine, block, std::nullopt});
  }

  void MeasureStep() {
    MeasureAll(jobs_);
    for (Job& job : jobs_) {
      if (job.reading) results_.Post({job.record, std::move(*job.reading)});
    }
    jobs_.clear();
  }

  void Deliver(const Result& result) {
    Record& source = records_[result.record];
    if (!IsMeasurable(source)) return;
    // The first block with it may come before the server's event.
    if (HasNewShift(source)) return Interrupt();
    this->unit().SendResults(ValuesForHost(result.reading, source.settings), result.record);
    if (result.record == current_) ShowReading(result.reading);
  }

  const MultiMeterTraits traits_;
  const std::span<const frame::ChannelFields> channel_fields_;
  std::vector<Record> records_;
  std::vector<Job> jobs_;  ///< Of the step that is being read.
  int current_ = 0;
  bool multi_channel_ = false;
  QTimer restart_;
  frame::ResultQueue<Result> results_{frame::Delivery::kEvery, this, &MultiMeter::Deliver};
};

}  // namespace qelora::measurements
