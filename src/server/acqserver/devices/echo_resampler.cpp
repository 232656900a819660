#include "server/acqserver/devices/echo_resampler.h"

#include <cmath>

namespace qelora::acqserver {

std::span<const float> EchoResampler::Pull(std::span<float> room) {
  if (inputs_.empty()) return {};
  const auto newest = static_cast<double>(passed_ + std::ssize(inputs_) - 1);
  std::size_t count = 0;
  for (; count < room.size() && Position() <= newest; ++count, ++made_) {
    const double position = Position();
    const auto index = static_cast<std::int64_t>(position);
    const auto weight = static_cast<float>(position - static_cast<double>(index));
    room[count] = weight == 0 ? Input(index) : std::lerp(Input(index), Input(index + 1), weight);
  }
  if (count < room.size()) {
    passed_ += std::ssize(inputs_);
    last_ = inputs_.back();
    inputs_ = {};
  }
  return room.first(count);
}

double EchoResampler::Position() const {
  if (factor_ == 0) return static_cast<double>(made_) * ratio_;
  return static_cast<double>(factor_ > 0 ? made_ * factor_ : made_ / -factor_);
}

}  // namespace qelora::acqserver
