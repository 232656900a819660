#include "analysis/eventtrigger/detection_channel.h"

namespace qelora::eventtrigger {

DetectionChannel::DetectionChannel(dataport::CDataportCtrl& port, int instance_number, float rate_hz,
                                   std::int32_t source)
    : channel_(port), rate_hz_(rate_hz) {
  channel_.Describe({.name = QString("eventtrigger %1").arg(instance_number),
                     .unit = {},
                     .rate_hz = rate_hz,
                     .max_level = 1000,
                     .min_level = 0,
                     .source = source});
}

void DetectionChannel::Put(std::int64_t first_sample, std::span<const float> values) {
  constexpr double kShortestBlockSeconds = 0.05;
  if (first_sample != end_) Flush();
  gathered_.insert(gathered_.end(), values.begin(), values.end());
  end_ = first_sample + std::ssize(values);
  if (gathered_.size() >= kShortestBlockSeconds * rate_hz_) Flush();
}

void DetectionChannel::Flush() {
  channel_.Put(dataport::TimeOfSample(end_, rate_hz_), gathered_);
  gathered_.clear();
}

}  // namespace qelora::eventtrigger
