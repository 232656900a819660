#pragma once

#include <array>
#include <cstdint>

/// What a module keeps about its place in a network.
namespace qelora::qxadc {

/// The first number of an address is its highest byte.
struct EthernetSettings {
  std::uint32_t address = 0;
  std::uint32_t mask = 0;
  std::uint32_t gateway = 0;
  std::uint16_t port = 0;
  std::array<std::uint8_t, 6> mac = {};
  std::uint16_t timeout_s = 0;
  std::uint8_t full_duplex = 0;
  std::uint8_t fast = 0;       ///< Non-zero for 100 Mbit/s, else 10.
  std::uint32_t own_word = 0;  ///< The module's: save it as it was read.

  bool operator==(const EthernetSettings&) const = default;
};

/// Of two masters that with the smaller `priority1` wins, and then that with the smaller `priority2`.
struct PtpSettings {
  std::uint8_t master_enabled = 0;
  std::uint8_t slave_enabled = 0;
  std::uint8_t domain = 0;
  std::uint8_t priority1 = 0;
  std::uint8_t priority2 = 0;

  bool operator==(const PtpSettings&) const = default;
};

}  // namespace qelora::qxadc
