#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "qxadc/device_info.h"

namespace qelora::simulator {

/// What a module drives besides its DAC.
struct PortLevels {
  std::uint32_t lines = 0;                        ///< The digital lines that are enabled outputs and set.
  std::array<double, qxadc::kPwmChannels> pwm{};  ///< The share of its period that each channel is on.

  bool operator==(const PortLevels&) const = default;
};

inline PortLevels PortLevelsOf(const qxadc::DeviceInfoBlock& block) {
  PortLevels levels{.lines = block.digital_output & block.digital_output_enable};
  for (int channel = 0; channel < qxadc::kPwmChannels; ++channel) {
    if (block.pwm.running[channel] == 0 || block.pwm.period <= 0) continue;
    levels.pwm[channel] = std::clamp(static_cast<double>(block.pwm.duty[channel]) / block.pwm.period, 0.0, 1.0);
  }
  return levels;
}

}  // namespace qelora::simulator
