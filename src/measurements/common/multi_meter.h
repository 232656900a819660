#pragma once

#include <QScopedValueRollback>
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
    /// As it was last seen; blank when the record has no channel.
    frame::ChannelInfo channel;
    /// What it measures after the record that is being played, if that has to be told. Blank when only its place is
    /// known.
    std::optional<frame::ChannelInfo> live;
    int live_place = 0;  ///< Where that stands in the live list.
    /// The channel's place in the server's list; -1 while it is gone or switched off.
    int index = -1;
    /// The channel's `ShifLevel`, as it was last seen.
    float shift = 0;
    bool stopped = false;
    std::unique_ptr<Engine> engine;

    bool HasChannel() const { return channel.id != frame::kUnknownChannelId; }
    /// Whether it only knows the identity of a channel that has not been listed since the start.
    bool IsAwaited() const { return HasChannel() && channel.rate_hz == 0; }
  };

  /// The next block of one record, and the reading that it has completed, if any.
  struct Job {
    int record;
    Engine& engine;
    frame::ChannelRecord& block;
    std::optional<Reading> reading;
  };

  /// The identity of the demonstration's first channel, which a file may name. No module's channel has it.
  static constexpr std::int32_t kDemonstrationId = 0;

  MultiMeter(const frame::ProgramInfo& info, const MultiMeterTraits& traits)
      : frame::Instrument<Settings>(info), traits_(traits) {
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
    const QScopedValueRollback chosen(channel_chosen_, true);
    this->Edit([&](Settings& s) {
      s.channel = channel;
      if constexpr (requires { s.channel_id; }) s.channel_id = frame::kUnknownChannelId;
    });
  }

  void ChooseAveraging(int code) {
    this->Edit([&](Settings& s) { s.averaging = Averaging{code}; });
  }

  /// For `OnApplyParameters`: gives the settings to the current record, and shows them. It sees a new channel itself.
  /// `named_id` is that of the channel which the settings mean, if they tell: while that is away nothing is measured.
  void ApplyToRecord(Change change, frame::SettingsSource source, std::int32_t named_id = frame::kUnknownChannelId) {
    Record& current = records_[current_];
    const Settings before = std::exchange(current.settings, this->settings());
    const bool is_named = named_id != frame::kUnknownChannelId;
    const bool other_channel = current.settings.channel != before.channel ||
                               (is_named && current.HasChannel() && current.channel.id != named_id);
    if (other_channel || channel_chosen_ || !current.HasChannel()) {
      // The list may have shifted since the settings were read from their file.
      if (is_named && this->channels()[current.settings.channel].id != named_id) {
        current.settings.channel = this->channels().Find(named_id).value_or(current.settings.channel);
      }
      const bool is_away = is_named && this->channels()[current.settings.channel].id != named_id;
      const bool is_from_outside =
          source == frame::SettingsSource::kFile || (source == frame::SettingsSource::kPanel && !is_named);
      const frame::ChannelInfo former = current.channel;
      if (is_away) {
        this->multi_reader().AwaitChannel({.id = named_id});
      } else {
        this->multi_reader().SetChannel(current.settings.channel);
      }
      current.stopped = false;
      if (LookAtChannel(current_) || other_channel || channel_chosen_) change = Change::kRestart;
      if (is_away) {
        current.channel = {.id = named_id, .is_away = true};
      } else if (other_channel && current.HasChannel() && source != frame::SettingsSource::kDefaults) {
        this->ReportMessage("Переходим на канал - " + current.channel.name);
      }
      if (current.channel.from_record) {
        // At a start `former` is blank, and only a place is known.
        if (!current.live) current.live = former;
      } else if (this->channels().IsRecord() && is_from_outside) {
        // Beside a record only a twin may be listed of what a file names, and a place without a name is a live one.
        current.live = {.id = named_id, .is_away = true};
      } else {
        current.live.reset();
      }
      if (current.settings.channel != this->settings().channel) LoadRecordSettings();
      ClearReading();
    }
    if (current.settings.averaging != before.averaging) {
      Journal(multi_channel_ ? kAveragingText : traits_.single_averaging_text,
              static_cast<int>(current.settings.averaging));
    }
    ShowSettings();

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

  /// Records follow their channels. What else happens beside the measurement does not disturb it: a pause of the
  /// modules is a gap in the signal, which the engines see themselves. Only a seek in a record does.
  void OnServerModify(int reason) override {
    const frame::CCustomQelThread::Hold hold(this->multi_reader());
    if (FollowChannels() || reason == server::kRebuiltBySeek) Interrupt();
    if (!IsMeasurable(record()) || record().channel.is_valueless) ClearReading();
    LoadRecordSettings();
    this->Reconfigure();
  }
  void OnServerFileMode(int) override { BeginAnew(); }
  void OnServerStartFile(int) override { BeginAnew(); }

  std::optional<QByteArray> LoadParameters() override {
    const std::optional<QByteArray> block = frame::Instrument<Settings>::LoadParameters();
    if (!block) return block;
    auto stored = frame::FromBytes<Settings>(*block);
    records_[current_].live_place = stored.channel;
    if constexpr (requires { stored.channel_id; }) {
      if (stored.channel_id == kDemonstrationId) stored.channel_id = frame::kUnknownChannelId;
      const bool is_unasked = stored.channel_id == frame::kUnknownChannelId;
      if (is_unasked) stored.channel = this->channels().StandIn(stored.channel);
    }
    return frame::ToBytes(stored);
  }

  /// What the panel gets names live places, and so does what it sends, also beside a record. Its own block changes
  /// nothing.
  void TakeChannels(Settings& settings) override {
    if (!this->IsInitialised()) return;
    Record& current = records_[current_];
    Settings own = this->settings();
    NameChannels(own);
    bool is_own = settings.channel == own.channel;
    if constexpr (requires { settings.channel_id; }) {
      // The channel may have stood elsewhere when the panel got the block.
      const bool is_known = own.channel_id != frame::kUnknownChannelId;
      const bool has_moved = is_known && this->channels()[settings.channel].id != own.channel_id;
      is_own = settings.channel_id == own.channel_id && (is_own || has_moved);
      if (is_own) settings.channel_id = current.channel.id;
    } else if (!is_own && this->channels().IsRecord()) {
      current.live.emplace();
    }
    if (is_own) {
      settings.channel = current.settings.channel;
    } else if (this->channels().IsRecord()) {
      current.live_place = settings.channel;
    }
  }

  void NameChannels(Settings& settings) const override {
    const bool is_demonstration = record().live.value_or(record().channel).is_demonstration;
    if (!record().live && !is_demonstration && !this->channels().IsRecord()) return;
    settings.channel = record().live_place;
    if constexpr (requires { settings.channel_id; }) {
      if (record().live) settings.channel_id = record().live->id;
      if (is_demonstration) settings.channel_id = frame::kUnknownChannelId;
    }
  }

  bool SaveParameters() override {
    // The list may have shifted since its last event.
    this->RefreshChannels();
    FollowChannels();
    LoadRecordSettings();
    return frame::Instrument<Settings>::SaveParameters();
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
    CreateRecords(std::min(count, frame::CThreadDataportmulti::kMostRecords));
    if (traits_.keeps_first_record) records_.front().settings = this->settings();
    for (Record& record : records_) record.settings.channel = record.live_place = -1;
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
    if (this->multi_reader().AddChannel(channel) == frame::CThreadDataportmulti::kListFull) return;
    const int index = std::ssize(records_);
    Record& added = records_.emplace_back();
    added.settings.channel = added.live_place = channel;
    LookAtChannel(index);
    Journal("Добавление канала - %1", channel);
    ShowRecord(index);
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
    for (int i = 0; i < std::ssize(records_); ++i) {
      LeaveDemonstration(records_[i]);
      if (records_[i].live && !this->channels().IsRecord()) TurnToLiveChannel(i);
    }
    this->multi_reader().ResolveChannels();
    bool disturbed = false;
    for (int i = 0; i < std::ssize(records_); ++i) disturbed |= LookAtChannel(i);
    return disturbed;
  }

  /// The server's demonstration stands in for modules that are still to come, and is nobody's choice.
  void LeaveDemonstration(Record& record) {
    // The record's first channels have the identities of the demonstration's.
    if (record.channel.is_demonstration && this->channels().IsRecord() && !record.live) record.live = record.channel;
    const int place = this->channels().StandIn(record.live_place);
    const frame::ChannelInfo& input = this->channels()[place];
    const bool is_module = !input.own && !input.is_result && !input.is_away && !input.is_demonstration;
    if (!record.channel.is_demonstration || !is_module || this->channels().IsRecord()) return;
    record.live.emplace();
    record.live_place = place;
  }

  void TurnToLiveChannel(int index) {
    Record& record = records_[index];
    record.channel = *std::exchange(record.live, std::nullopt);
    if (record.channel.is_demonstration) {
      record.channel = {};
      record.live_place = this->channels().StandIn(record.live_place);
    }
    record.index = -1;
    this->multi_reader().SelectRecord(index);
    if (record.HasChannel()) {
      this->multi_reader().AwaitChannel(record.channel.Ref());
    } else {
      record.settings.channel = record.live_place;
      this->multi_reader().SetChannel(record.live_place);
    }
    this->multi_reader().SelectRecord(current_);
  }

  /// Brings a record up to date with the reader and the server. True when its engine cannot go on.
  bool LookAtChannel(int index) {
    const frame::ChannelRecord read = this->multi_reader().Record(index);
    Record& record = records_[index];
    const frame::ChannelInfo before = record.channel;
    const bool was_present = record.index >= 0;
    // The reader counts in the server's present list, which may be newer.
    const std::optional<int> listed =
        read.used ? this->channels().Locate(read.cursor.ref().value_or(dataport::ChannelRef())) : std::nullopt;
    record.index = read.valid ? listed.value_or(-1) : -1;
    if (!read.used) {
      record.channel = {};
    } else if (listed) {
      record.channel = this->channels()[*listed];
      record.settings.channel = *listed;
      if (!this->channels().IsRecord()) record.live_place = *listed;
    } else {
      record.channel.is_away = true;
    }
    return HasNewShift(record) || was_present != read.valid || record.channel.rate_hz != before.rate_hz ||
           record.channel.Scale() != before.Scale();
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
    for (int i = 0; i < std::ssize(records_); ++i) {
      RenewEngine(records_[i]);
      records_[i].engine ? reader.EnableRecord(i) : reader.DisableRecord(i);
    }
    reader.SyncTime(record().index, StartRule());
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
  std::vector<Record> records_;
  std::vector<Job> jobs_;  ///< Of the step that is being read.
  int current_ = 0;
  bool multi_channel_ = false;
  bool channel_chosen_ = false;
  QTimer restart_;
  frame::ResultQueue<Result> results_{frame::Delivery::kEvery, this, &MultiMeter::Deliver};
};

}  // namespace qelora::measurements
