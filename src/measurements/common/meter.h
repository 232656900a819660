#pragma once

#include <QTimer>
#include <algorithm>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "frame/instrument.h"
#include "frame/remote_fields.h"
#include "measurements/common/controls.h"

namespace qelora::measurements {

/// The main dialog of a meter: an instrument that makes one `Reading` of each block. See docs/instruments.md.
template <typename Settings, typename Reading>
class Meter : public frame::Instrument<Settings> {
 protected:
  using frame::Instrument<Settings>::Instrument;

  /// Runs on the reader's thread. It may use `settings()`, `port()` and the members that `OnApplyParameters` sets,
  /// since the reader stands still while they change; but no widget, nor `channels()`.
  virtual Reading Measure(frame::Block& block) = 0;
  /// Gets every reading, in order.
  virtual void ShowReading(const Reading& reading) = 0;
  /// Shows that there is no reading: the last one was of other channels, which may be gone.
  virtual void ClearReading() = 0;

  /// For `OnApplyParameters`. A measurement that already runs by this plan is not disturbed by an edit, nor by a change
  /// of the server's list that leaves its channels as they are. While one of them gives no signal there is no reading,
  /// nor from another unit or sensitivity of theirs to the next one.
  frame::BlockShape MeasureBy(const frame::ReadPlan& plan, frame::SettingsSource source) {
    if (!GoesOn(plan, source) || HasNewScale(plan)) return MeasureAnew(plan);
    LookForSignal(plan.channels);
    return shape_;
  }
  frame::BlockShape MeasureAnew(const frame::ReadPlan& plan) {
    const bool is_other = this->IsInitialised() && (!this->reader().IsOn(plan.channels) || HasNewScale(plan));
    plan_ = plan;
    rates_hz_ = RatesOf(plan.channels);
    scales_ = this->channels().ScalesOf(plan.channels);
    shape_ = this->reader().Prepare(plan);
    has_jumped_ = false;
    readings_.Clear();
    if (is_other) ClearReading();
    LookForSignal(plan.channels);
    this->reader().Start([this](frame::Block& block) { readings_.Post(Measure(block)); });
    return shape_;
  }

  /// For `OnApplyParameters`: whether `MeasureBy` would leave the measurement alone.
  bool GoesOn(const frame::ReadPlan& plan, frame::SettingsSource source) {
    // The reader itself waits for a channel that has left the list.
    const auto is_own = [this](int channel) { return this->channels()[channel].own; };
    if (MayGoOn(source) && this->reader().IsRunning() && std::ranges::any_of(plan.channels, is_own)) return true;
    return MayGoOn(source) && this->reader().IsRunning() && plan.IsLike(plan_) && this->reader().IsOn(plan.channels) &&
           RatesOf(plan.channels) == rates_hz_;
  }
  /// For `OnApplyParameters`, before `MeasureBy`: whether the channels' values mean something else than until now.
  bool HasNewScale(const frame::ReadPlan& plan) {
    return this->reader().IsOn(plan.channels) && this->channels().ScalesOf(plan.channels) != scales_;
  }
  /// For `OnApplyParameters`, before `MeasureBy`: whether the cause is only an edit or a change of the server's list.
  bool MayGoOn(frame::SettingsSource source) const {
    return !has_jumped_ && (source == frame::SettingsSource::kProgram || source == frame::SettingsSource::kServer);
  }

  /// For `OnApplyParameters`: connects anew with so many virtual channels, and finds the measured channels again, which
  /// may now stand elsewhere in the list. False when the server refuses.
  bool PublishChannels(int count) {
    const bool connected = this->Reconnect({.virtual_channels = count}) == 0;
    this->EditWithoutApply([](Settings&) {});
    return connected;
  }

  /// For `OnApplyParameters` of a meter that has nothing to show while its own channel is the only one: tells the user
  /// that there is no other, and ends the program.
  void CloseWithoutChannels() {
    this->SetEventsEnabled(false);
    QTimer::singleShot(0, this, [this] {
      this->ShowError("Не найдены каналы данных");
      this->CloseForUser();
    });
  }

  /// For `OnUnitEvent`: applies the command if it is in the table.
  void Obey(const frame::RemoteFields<Settings>& fields, const unit::UnitCommand& command) {
    Settings wanted = this->CollectedSettings();
    if (fields.Write(command, wanted)) this->RequestApply(wanted);
  }

  /// Lets the user edit a field by a control. `changed` is the signal that carries the new value.
  template <typename Control, typename Value, typename Field>
  void ConnectField(std::type_identity_t<Control>* control, void (Control::*changed)(Value), Field Settings::*field) {
    this->connect(control, changed, this, [this, field](Value value) {
      this->Edit([&](Settings& settings) { settings.*field = static_cast<Field>(value); });
    });
  }

  /// Lets the user choose in the box the channel that has these two fields.
  void ConnectChannelBox(ChannelBox* box, std::int32_t Settings::*index, std::int32_t Settings::*id) {
    this->connect(box, &ChannelBox::ChannelPicked, this, [this, index, id](int channel) {
      this->Edit([&](Settings& settings) {
        settings.*index = channel;
        settings.*id = frame::kUnknownChannelId;
      });
    });
  }

  void OnServerModify(int reason) override {
    has_jumped_ |= reason == server::kRebuiltBySeek;
    this->Reconfigure();
  }
  void OnServerFileMode(int) override { BeginAnew(); }
  void OnServerStartFile(int) override { BeginAnew(); }

 private:
  /// A record begins or ends. Another program's result is the same channel then, but of other signals.
  void BeginAnew() {
    OnServerModify(server::kRebuiltBySeek);
    ClearReading();
  }
  void LookForSignal(const std::vector<int>& channels) {
    has_signal_ = std::ranges::all_of(channels, [this](int channel) { return this->channels()[channel].HasSignal(); });
    measured_.clear();
    for (const int channel : channels) measured_.push_back(this->channels()[channel].Ref());
    if (!has_signal_) ClearReading();
  }
  bool IsSignalBack() {
    return std::ranges::all_of(measured_, [&port = this->port()](const dataport::ChannelRef& channel) {
      const int index = port.Locate(channel).value_or(-1);
      return !port.IsAway(index) && !port.IsValueless(index);
    });
  }
  void Deliver(const Reading& reading) {
    // The first ones may come before the event that tells of its return.
    if (!has_signal_ && IsSignalBack()) this->Reconfigure();
    if (has_signal_) ShowReading(reading);
  }
  std::vector<float> RatesOf(const std::vector<int>& channels) const {
    std::vector<float> rates_hz;
    for (const int channel : channels) rates_hz.push_back(this->channels()[channel].rate_hz);
    return rates_hz;
  }

  frame::ReadPlan plan_;
  std::vector<float> rates_hz_;
  std::vector<frame::ChannelScale> scales_;
  frame::BlockShape shape_;
  /// Whether the channels' time has jumped in a record since the measurement began.
  bool has_jumped_ = false;
  bool has_signal_ = true;  ///< The last blocks may still be on their way when it has gone.
  std::vector<dataport::ChannelRef> measured_;
  frame::ResultQueue<Reading> readings_{frame::Delivery::kEvery, this, &Meter::Deliver};
};

}  // namespace qelora::measurements
