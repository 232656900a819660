#pragma once

#include <cstdint>

/// The USB devices that belong to the suite.
namespace qelora::qxadc {

inline constexpr std::uint16_t kUsbVendor = 0x7A3C;
/// An interface board, which is no converter module.
inline constexpr std::uint16_t kBoardProduct = 0x3820;

}  // namespace qelora::qxadc
