#pragma once

#include <cstdint>

#include "qxadc/device_info.h"

/// The part of the block that `AdcPutInfo` takes.
namespace qelora::qxadc {

/// A mask of the lowest `count` bits, 0 to 32 of them.
constexpr std::uint32_t LowBits(int count) {
  return static_cast<std::uint32_t>((std::uint64_t{1} << count) - 1);
}

/// The block of a module with the settings of `wanted`, as far as it can take them, and with the channel counts, rates
/// and gains that follow from them.
DeviceInfoBlock WithSettings(int type, const DeviceInfoBlock& current, const DeviceInfoBlock& wanted);

/// Whether the streams of `a` can go on with the channels and rates of `b`.
bool HaveSameFrames(const DeviceInfoBlock& a, const DeviceInfoBlock& b);

/// Copies the settings and what follows from them, unchecked.
void CopySettings(const DeviceInfoBlock& from, DeviceInfoBlock& to);

}  // namespace qelora::qxadc
