#pragma once

#include <QByteArrayView>
#include <cstdint>

namespace qelora::formats {

/// CRC-16/MODBUS: initial value 0xFFFF, reflected polynomial 0xA001. An earlier result as `crc` continues it.
constexpr std::uint16_t Crc16Modbus(QByteArrayView bytes, std::uint16_t crc = 0xFFFF) {
  constexpr std::uint16_t kPolynomial = 0xA001;
  for (const char byte : bytes) {
    crc ^= static_cast<std::uint8_t>(byte);
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? kPolynomial : 0);
  }
  return crc;
}
static_assert(Crc16Modbus("123456789") == 0x4B37);

constexpr std::uint16_t SwapBytes(std::uint16_t word) {
  return static_cast<std::uint16_t>(word << 8 | word >> 8);
}

/// The same CRC as the smart sensors' tables give it: with its two bytes swapped.
constexpr std::uint16_t TableCrc16(QByteArrayView bytes, std::uint16_t crc = 0xFFFF) {
  return SwapBytes(Crc16Modbus(bytes, SwapBytes(crc)));
}
static_assert(TableCrc16("abc") == 0x4957 && TableCrc16("c", TableCrc16("ab")) == 0x4957);

}  // namespace qelora::formats
