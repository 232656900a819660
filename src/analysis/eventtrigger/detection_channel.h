#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "frame/result_channel.h"

namespace qelora::eventtrigger {

/// The virtual channel of the detection function. Each value has the time of the newest sample that went into it.
class DetectionChannel {
 public:
  /// Describes the channel, as made from the one with the number `source`.
  DetectionChannel(dataport::CDataportCtrl& port, int instance_number, float rate_hz, std::int32_t source);

  /// Short blocks are gathered, because the server takes only so many in a second.
  void Put(std::int64_t first_sample, std::span<const float> values);

 private:
  void Flush();

  frame::ResultChannel channel_;
  float rate_hz_;
  std::vector<float> gathered_;
  std::int64_t end_ = 0;
};

}  // namespace qelora::eventtrigger
