#include "graphs/xytrace/meter_slot.h"

#include <algorithm>
#include <span>
#include <utility>

namespace qelora::xytrace {

MeterSlot::MeterSlot(const platform::Clock& clock) : clock_(clock) {
  connect(&host_, &unit::UnitHost::ResultReceived, this, &MeterSlot::OnResult);
  connect(&host_, &unit::UnitHost::Ended, this, &MeterSlot::Ended);
}

bool MeterSlot::Start(const SourceInstrument& instrument, const ChosenChannels& channels, int speed) {
  Stop();
  if (!host_.Start(instrument.program)) return false;
  running_ = &instrument;
  Tell(channels, speed);
  return true;
}

void MeterSlot::Stop() {
  host_.Stop();
  running_ = nullptr;
  told_channels_ = {};
  told_speed_.reset();
  first_result_time_.reset();
}

void MeterSlot::Tell(const ChosenChannels& channels, int speed) {
  if (!running_) return;
  for (int place = 0; place < running_->channel_count; ++place) {
    const ChosenChannel& channel = channels[place];
    if (!channel.is_listed) continue;
    if (std::exchange(told_channels_[place], channel) != channel) host_.SetParam(place, channel.index);
  }
  if (std::exchange(told_speed_, speed) != speed) host_.SetParam(running_->SpeedCommand(), speed);
}

void MeterSlot::OnResult(const unit::UnitResult& result) {
  // A meter begins on channel 0, and may send what it has found there before it reads its commands.
  constexpr std::chrono::milliseconds kFirstBurst{100};
  if (!first_result_time_) first_result_time_ = clock_.Now();
  if (clock_.Now() - *first_result_time_ < kFirstBurst) return;
  const auto told = std::span(told_channels_).first(running_ ? running_->channel_count : 0);
  if (!std::ranges::all_of(told, &std::optional<ChosenChannel>::has_value)) return;
  if (running_ && !result.values.empty() && (result.kind == 0 || running_->takes_every_kind)) {
    emit Reading(result.values.front());
  }
}

}  // namespace qelora::xytrace
