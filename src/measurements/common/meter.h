#pragma once

#include <QScopedValueRollback>
#include <QTimer>
#include <algorithm>
#include <cstdint>
#include <type_traits>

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

  /// For `OnApplyParameters`. A measurement that already runs by this plan is not disturbed by an edit, nor by a
  /// channel's new description. Nothing is read while there is no channel to measure.
  frame::BlockShape MeasureBy(const frame::ReadPlan& plan, frame::SettingsSource source) {
    if (MayGoOn(source) && IsRunningBy(plan)) return shape_;
    plan_ = plan;
    shape_ = this->reader().Prepare(plan);
    readings_.Clear();
    const auto is_own = [this](int channel) { return this->channels()[channel].own; };
    if (std::ranges::none_of(plan.channels, is_own)) {
      this->reader().Start([this](frame::Block& block) { readings_.Post(Measure(block)); });
    }
    return shape_;
  }

  /// For `OnApplyParameters`: whether the cause is only an edit or a channel's new description.
  bool MayGoOn(frame::SettingsSource source) const {
    return source == frame::SettingsSource::kProgram || only_description_changed_;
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
    const QScopedValueRollback only_described(only_description_changed_, reason == server::kChannelDescribed);
    this->Reconfigure();
  }

 private:
  bool IsRunningBy(const frame::ReadPlan& plan) {
    return this->reader().IsRunning() && plan == plan_ &&
           this->channels()[plan.channels.front()].rate_hz == shape_.rate_hz;
  }

  frame::ReadPlan plan_;
  frame::BlockShape shape_;
  bool only_description_changed_ = false;
  frame::ResultQueue<Reading> readings_{frame::Delivery::kEvery, this, &Meter::ShowReading};
};

}  // namespace qelora::measurements
