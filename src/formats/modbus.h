#pragma once

// A MODBUS master's frames, with the smart sensors' departures from the standard: docs/formats/modbus.md.

#include <QByteArrayView>
#include <array>
#include <cstdint>
#include <span>

namespace qelora::formats {

enum class ModbusFunction : std::uint8_t {
  kReadCoils = 1,
  kReadDiscreteInputs = 2,
  kReadHoldingRegisters = 3,
  kReadInputRegisters = 4,
  kWriteCoil = 5,
  kReadDescriptions = 6,  ///< A read for the smart sensors, though a write in the standard.
  kWriteCoils = 15,
  kWriteRegisters = 16,
};

bool ReadsBits(ModbusFunction function);

enum class ModbusStatus {
  kPending = 0,
  kGood = 1,
  kWrongNode = -1,
  kWrongFunction = -2,  ///< Also an exception reply.
  kBadCrc = -3,
  kTooLong = -4,  ///< The reply announces more than was asked for.
  kNoReply = -5,
  kBadSpiCrc = -6,
};

enum class ModbusSamples {
  kFloats = 0,
  kIntegers = 1,  ///< A header of 8 bytes, then 16-bit samples.
};

/// A request, and then its reply.
struct ModbusTransfer {
  static constexpr int kMostRegisters = 2000;

  int node = 0;
  ModbusFunction function = ModbusFunction::kReadHoldingRegisters;
  int start_register = 0;
  int register_count = 0;  ///< For functions 1 and 2, a number of bits.
  int data_length = 0;     ///< Bytes to write, or bytes received.
  /// One word for each register. A 32-bit quantity has its low register first, so `Data` holds it as the host does.
  std::array<std::uint16_t, kMostRegisters> data = {};
  std::uint16_t transaction = 0;  ///< Only over TCP.
  bool is_check = false;          ///< Other replies may come before its own.

  ModbusStatus status = ModbusStatus::kPending;
  ModbusSamples sample_format = ModbusSamples::kFloats;
  int reply_node = 0;
  int reply_function = 0;

  /// The first `data_length` bytes of `data`.
  QByteArrayView Data() const;
  /// Bit `index` of a reply to function 1 or 2.
  bool Bit(int index) const;
  /// Whether the slave itself has refused the request.
  bool IsException() const;
  /// Whether there is a sound reply, be it a refusal.
  bool IsAnswered() const { return status == ModbusStatus::kGood || IsException(); }
};

/// A function-16 request for as many whole registers as `bytes` hold and a transfer takes.
ModbusTransfer WriteRegistersRequest(int node, int start_register, QByteArrayView bytes);

enum class ModbusForm { kRtu, kTcp };

/// Returns the frame's length, or -1 unless it is shorter than the buffer.
int BuildModbusRequest(const ModbusTransfer& transfer, std::span<char> buffer, ModbusForm form);

/// What carries an RTU reply. Over SPI a read's byte count has 16 bits.
enum class RtuCarrier { kSerial, kSpi };

/// Takes all that was received since the request. False while that is not a whole reply; else the transfer has its
/// status, and with kGood its data, which may be fewer than were asked for.
bool ParseRtuReply(QByteArrayView received, RtuCarrier carrier, ModbusTransfer& transfer);

/// The same for a gateway's reply, whose byte count has 16 bits. Bytes before the transfer's own header are passed
/// over.
bool ParseTcpReply(QByteArrayView received, ModbusTransfer& transfer);

}  // namespace qelora::formats
