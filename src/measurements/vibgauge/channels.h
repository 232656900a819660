#pragma once

#include <optional>
#include <vector>

#include "frame/channel_list.h"
#include "frame/result_channel.h"
#include "measurements/vibgauge/vibration.h"

/// The channels that the meter takes, and those that it makes of them.
namespace qelora::vibgauge {

inline constexpr char kVelocityUnit[] = "мм/с";
inline constexpr char kDisplacementUnit[] = "мм";

/// Empty for a channel that carries no acceleration, and for the program's own.
std::optional<AccelerationUnit> AccelerationUnitOf(const frame::ChannelInfo& channel);

inline bool CarriesAcceleration(const frame::ChannelInfo& channel) {
  return AccelerationUnitOf(channel).has_value();
}

/// The indexes of the channels that the user may choose: the first 40 that carry an acceleration.
std::vector<int> ListAccelerationChannels(const frame::ChannelList& channels);

/// The largest values that the channel can give in this band, whose edges are limited to its rate.
PerQuantity<float> FullScale(const frame::ChannelInfo& channel, const Band& band);
/// The largest values that a threshold may have: those of a full-scale vibration at the lowest frequency of any band.
PerQuantity<float> ThresholdLimits(const frame::ChannelInfo& channel);

/// The three quantities in their order, and then the dry contact.
std::vector<frame::ResultKind> DescribeOutputs(const frame::ChannelInfo& channel, const Band& band);

}  // namespace qelora::vibgauge
