#include "measurements/encoder_common/motion_channels.h"

namespace qelora::encoder {

int MotionChannels::Create(dataport::CDataportCtrl& port, const Parameters& parameters) {
  position_.reset();
  speed_.reset();
  int count = 0;
  if (parameters.publish_position) position_.emplace(port, count++);
  if (parameters.publish_speed) speed_.emplace(port, count++);
  return count;
}

void MotionChannels::Describe(const frame::ChannelInfo& phase_a, const Parameters& parameters) {
  constexpr float kLargestPosition = 1e8f;
  constexpr float kLargestSpeed = 1e6f;
  const auto describe = [&](auto& channel, const QString& title, const QString& unit, float max_level) {
    if (!channel) return;
    channel->DescribeAsResultOf(
        phase_a, {.title = title, .unit = unit, .max_level = max_level, .min_level = 0.01f, .reference = 0.001f});
  };
  describe(position_, kPositionName, parameters.PositionUnit(), kLargestPosition);
  describe(speed_, kSpeedName, parameters.SpeedUnit(), kLargestSpeed);
}

void MotionChannels::Put(double end_s, std::span<const float> positions, std::span<const float> speeds) {
  if (position_) position_->Put(end_s, positions);
  if (speed_) speed_->Put(end_s, speeds);
}

}  // namespace qelora::encoder
