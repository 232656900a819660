#pragma once

#include <optional>
#include <span>

#include "frame/result_channel.h"
#include "measurements/encoder_common/parameters.h"

namespace qelora::encoder {

/// The channels of position and speed, as far as they are switched on.
class MotionChannels {
 public:
  /// Returns how many virtual channels the program must connect with.
  int Create(dataport::CDataportCtrl& port, const Parameters& parameters);
  void Describe(const frame::ChannelInfo& phase_a, const Parameters& parameters);
  void Put(double end_s, std::span<const float> positions, std::span<const float> speeds);

 private:
  std::optional<frame::ResultChannel> position_;
  std::optional<frame::ResultChannel> speed_;
};

}  // namespace qelora::encoder
