#pragma once

// What an SPI interface board and the computer send each other: docs/formats/modbus.md.

#include <QByteArrayView>
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "formats/crc16.h"
#include "platform/bytes.h"

namespace qelora::formats {

enum class BoardCommand : std::uint8_t { kModbus = 1, kReadSectors = 2, kWriteSectors = 3 };

/// The same in both directions.
struct BoardFrame {
  static constexpr std::uint16_t kMarker = 0x55AA;

  std::uint16_t lead = 0;
  std::uint16_t marker = kMarker;
  std::uint32_t counter = 0;
  BoardCommand command = BoardCommand::kModbus;
  std::uint8_t status = 0;
  std::uint16_t length = 0;
  std::array<char, 2048> data = {};
  /// For MODBUS the board's own, sent back to it with the next frame. For a memory card it begins with the first
  /// sector.
  std::array<std::uint32_t, 12> parameters = {};
  std::uint16_t crc = 0;
  std::uint16_t tail = 0;

  /// Takes as many of the bytes as fit.
  void SetData(QByteArrayView bytes) {
    length = static_cast<std::uint16_t>(std::min<std::size_t>(bytes.size(), data.size()));
    std::copy_n(bytes.data(), length, data.begin());
  }
  bool HasValidLength() const { return length <= data.size(); }
  /// Empty unless the length is valid.
  QByteArrayView Data() const { return {data.data(), HasValidLength() ? length : 0}; }

  /// The last step before sending.
  void Seal() { crc = ComputeCrc(); }
  /// Whether marker and CRC are right.
  bool IsIntact() const { return marker == kMarker && crc == ComputeCrc(); }

 private:
  std::uint16_t ComputeCrc() const {
    return TableCrc16(platform::BytesOf(*this).first(offsetof(BoardFrame, crc)).sliced(offsetof(BoardFrame, marker)));
  }
};
static_assert(sizeof(BoardFrame) == 2112);
static_assert(offsetof(BoardFrame, command) == 8 && offsetof(BoardFrame, data) == 12);
static_assert(offsetof(BoardFrame, parameters) == 2060 && offsetof(BoardFrame, crc) == 2108);

}  // namespace qelora::formats
