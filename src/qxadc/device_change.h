#pragma once

#include <cstdint>

namespace qelora::qxadc {

/// The device-change notice: a window message that the host process broadcasts when a module, real or simulated, is
/// plugged in or unplugged. Other USB devices cause none. The host runs from a process's first call of the library on.
inline constexpr std::uint32_t kDeviceChangeMessage = 0x0219;

/// The first parameter of `kDeviceChangeMessage`.
enum class DeviceChange : std::uint32_t { kArrival = 0x8000, kRemoval = 0x8004 };

}  // namespace qelora::qxadc
