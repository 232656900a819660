#pragma once

#include <QScopedValueRollback>
#include <cstdint>

#include "frame/instrument.h"
#include "measurements/common/controls.h"

namespace qelora::measurements {

/// Where a settings block keeps the choice of one channel.
template <typename Settings>
struct ChannelField {
  std::int32_t Settings::*index;
  std::int32_t Settings::*id;
};

/// The main dialog of a meter: an instrument that makes one `Reading` of each block. See docs/instruments.md.
template <typename Settings, typename Reading>
class Meter : public frame::Instrument<Settings> {
 protected:
  using frame::Instrument<Settings>::Instrument;

  /// Runs on the reader's thread. It may use `settings()`, `port()` and the members that `OnApplyParameters` sets,
  /// since the reader stands still while they change; but no widget, nor `channels()`. So change settings only by
  /// `Edit`.
  virtual Reading Measure(frame::Block& block) = 0;
  /// Gets every reading, in order.
  virtual void ShowReading(const Reading& reading) = 0;

  /// For `OnApplyParameters`. A measurement that already runs by this plan is not disturbed by an edit, nor by a
  /// channel's new description. Nothing is read while the program's own channels are the only ones.
  frame::BlockShape MeasureBy(const frame::ReadPlan& plan, frame::SettingsSource source) {
    if (MayGoOn(source) && IsRunningBy(plan)) return shape_;
    plan_ = plan;
    shape_ = this->reader().Prepare(plan);
    readings_.Clear();
    if (this->channels().HasForeign()) {
      this->reader().Start([this](frame::Block& block) { readings_.Post(Measure(block)); });
    }
    return shape_;
  }

  /// For `OnApplyParameters`: whether the cause is only an edit or a channel's new description.
  bool MayGoOn(frame::SettingsSource source) const {
    return source == frame::SettingsSource::kProgram || only_description_changed_;
  }

  void ChooseChannel(ChannelField<Settings> field, int channel) {
    this->Edit([&](Settings& settings) {
      settings.*field.index = channel;
      settings.*field.id = frame::kUnknownChannelId;
    });
  }

  /// Lets the user choose that channel in the box.
  void ConnectChannelBox(ChannelBox* box, ChannelField<Settings> field) {
    this->connect(box, &ChannelBox::ChannelPicked, this, [this, field](int channel) { ChooseChannel(field, channel); });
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
