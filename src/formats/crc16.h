#pragma once

#include <QByteArrayView>
#include <cstdint>

namespace qelora::formats {

/// CRC-16/MODBUS: initial value 0xFFFF, reflected polynomial 0xA001.
constexpr std::uint16_t Crc16Modbus(QByteArrayView bytes) {
  constexpr std::uint16_t kPolynomial = 0xA001;
  std::uint16_t crc = 0xFFFF;
  for (const char byte : bytes) {
    crc ^= static_cast<std::uint8_t>(byte);
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? kPolynomial : 0);
  }
  return crc;
}
static_assert(Crc16Modbus("123456789") == 0x4B37);

}  // namespace qelora::formats
