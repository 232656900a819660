#include "measurements/encoder_common/parameters.h"

#include <algorithm>
#include <cmath>

#include "frame/settings_block.h"
#include "platform/text.h"

namespace qelora::encoder {

QString Parameters::PositionUnit() const {
  return platform::ReadField(unit);
}

QString Parameters::SpeedUnit() const {
  return PositionUnit() + "/с";
}

std::vector<int> Parameters::ChannelsInUse() const {
  std::vector<int> used{channels[kPhaseA]};
  if (use_b) used.push_back(channels[kPhaseB]);
  if (use_mark) used.push_back(channels[kMark]);
  return used;
}

bool PublishesTheSame(const Parameters& one, const Parameters& other) {
  return one.publish_position == other.publish_position && one.publish_speed == other.publish_speed;
}

bool CountsTheSame(const Parameters& one, const Parameters& other) {
  return one.PositionUnit() == other.PositionUnit() && PublishesTheSame(one, other);
}

void Validate(Parameters& parameters) {
  frame::Limit(parameters.reserved, 0, 2);
  parameters.resolution = std::max(parameters.resolution, 1);
  for (const auto& [command, field] : kSwitches) parameters.*field = parameters.*field != 0;
  for (float* threshold : {&parameters.upper_threshold, &parameters.lower_threshold}) {
    if (!std::isfinite(*threshold)) *threshold = 0;
  }
  platform::TerminateField(parameters.unit);
}

void ApplyCommand(const unit::UnitCommand& command, Parameters& parameters) {
  switch (command.code) {
    case kSetChannelA:
    case kSetChannelB:
    case kSetChannelMark:
      parameters.channels[command.code] = command.Integer();
      parameters.channel_ids[command.code] = frame::kUnknownChannelId;
      break;
    case kChooseUnit:
      platform::WriteField(parameters.unit, QString(kUnits[std::clamp<int>(command.Integer(), 0, kUnits.size() - 1)]));
      break;
    case kSetResolution:
      parameters.resolution = command.Integer();
      break;
    case kSetUpperThreshold:
      parameters.upper_threshold = command.value;
      break;
    case kSetLowerThreshold:
      parameters.lower_threshold = command.value;
      break;
    default:
      for (const auto& [code, field] : kSwitches) {
        if (code == command.code) parameters.*field = command.value != 0;
      }
  }
}

}  // namespace qelora::encoder
