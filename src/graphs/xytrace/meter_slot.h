#pragma once

#include <QObject>
#include <array>
#include <optional>

#include "activex/unit/unit_host.h"
#include "frame/channel_list.h"
#include "graphs/xytrace/instruments.h"
#include "platform/clock.h"

namespace qelora::xytrace {

/// A channel that a meter is told of.
struct ChosenChannel {
  std::int32_t index = 0;
  std::int32_t id = frame::kUnknownChannelId;
  std::int32_t number = 0;  ///< Of the one that is measured: see `dataport::ChannelRef`.
  bool is_listed = true;

  bool operator==(const ChosenChannel&) const = default;
};
using ChosenChannels = std::array<ChosenChannel, 2>;

/// The meter of one axis: a hidden process that never outlives this object.
class MeterSlot : public QObject {
  Q_OBJECT

 public:
  explicit MeterSlot(const platform::Clock& clock);

  /// Replaces the meter, and tells the new one its channels and speed. False when it cannot be started.
  bool Start(const SourceInstrument& instrument, const ChosenChannels& channels, int speed);
  void Stop();
  /// Null while none runs.
  const SourceInstrument* running() const { return running_; }

  /// Sends only what has changed, and nothing of a channel that is not listed. One that has moved in the list is sent
  /// again: the list may have shifted before the meter took the index, and a meter that is on the channel just goes on.
  void Tell(const ChosenChannels& channels, int speed);

 signals:
  void Reading(float value);
  /// The meter has ended by itself.
  void Ended();

 private:
  void OnResult(const unit::UnitResult& result);

  const platform::Clock& clock_;
  unit::UnitHost host_;
  const SourceInstrument* running_ = nullptr;
  std::array<std::optional<ChosenChannel>, 2> told_channels_;
  std::optional<int> told_speed_;
  std::optional<platform::Clock::SteadyTime> first_result_time_;
};

}  // namespace qelora::xytrace
