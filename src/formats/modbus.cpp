#include "formats/modbus.h"

#include <QtEndian>
#include <algorithm>

#include "formats/crc16.h"
#include "platform/bytes.h"

namespace qelora::formats {
namespace {

constexpr int kModbusExceptionBit = 0x80;
constexpr int kModbusCrcBytes = 2;
constexpr int kMbapBytes = 6;
/// Node and function.
constexpr int kAddressBytes = 2;
/// Those, a start register and a count.
constexpr int kRangeFrameBytes = 6;

// A sensor answers function 4 with one of these to say what its samples are.
constexpr int kFloatSamplesCode = 12;
constexpr std::array kIntegerSamplesCodes{20, 28};

int ByteAt(QByteArrayView bytes, qsizetype index) {
  return static_cast<std::uint8_t>(bytes[index]);
}

int WordAt(QByteArrayView bytes, qsizetype index) {
  return qFromBigEndian<std::uint16_t>(bytes.data() + index);
}

bool IsRead(ModbusFunction function) {
  using enum ModbusFunction;
  return ReadsBits(function) || function == kReadHoldingRegisters || function == kReadInputRegisters ||
         function == kReadDescriptions;
}

int MostReplyBytes(const ModbusTransfer& transfer) {
  const int asked = ReadsBits(transfer.function) ? (transfer.register_count + 7) / 8 : 2 * transfer.register_count;
  return std::min<int>(asked, sizeof transfer.data);
}

/// Where the parts of a reply lie, counted from its node byte.
struct ReplyLayout {
  int data_offset = kRangeFrameBytes;
  int data_length = 0;

  int End() const { return data_offset + data_length; }
};

/// A reply with a foreign function is laid out like the one that was asked for. Until its count has come, a read ends
/// beyond what there is.
ReplyLayout LayoutOf(QByteArrayView reply, const ModbusTransfer& transfer, int count_bytes) {
  if (!IsRead(transfer.function)) return {};
  const int data_offset = kAddressBytes + count_bytes;
  if (reply.size() < data_offset) return {data_offset};
  return {data_offset, count_bytes == 1 ? ByteAt(reply, kAddressBytes) : WordAt(reply, kAddressBytes)};
}

ModbusStatus CheckAddress(const ModbusTransfer& transfer, int function) {
  if (transfer.reply_node != (transfer.node & 0xFF)) return ModbusStatus::kWrongNode;
  return function == static_cast<int>(transfer.function) ? ModbusStatus::kGood : ModbusStatus::kWrongFunction;
}

void StoreReply(QByteArrayView reply, ReplyLayout layout, ModbusTransfer& transfer) {
  if (!IsRead(transfer.function)) {
    transfer.start_register = WordAt(reply, kAddressBytes);
    transfer.register_count = WordAt(reply, kAddressBytes + 2);
    return;
  }
  const QByteArrayView data = reply.sliced(layout.data_offset, layout.data_length);
  transfer.data_length = layout.data_length;
  qFromBigEndian<std::uint16_t>(data.data(), data.size() / 2, transfer.data.data());
  if (data.size() % 2 != 0) transfer.data[data.size() / 2] = ByteAt(data, data.size() - 1) << 8;
}

/// Notes the sample format that the reply's function code names, and returns the function that the code stands for.
int TakeSampleFormat(ModbusTransfer& transfer) {
  const bool is_poll = transfer.function == ModbusFunction::kReadInputRegisters;
  const bool has_integers = is_poll && std::ranges::count(kIntegerSamplesCodes, transfer.reply_function) != 0;
  const bool has_floats = is_poll && transfer.reply_function == kFloatSamplesCode;
  transfer.sample_format = has_integers ? ModbusSamples::kIntegers : ModbusSamples::kFloats;
  return has_integers || has_floats ? static_cast<int>(transfer.function) : transfer.reply_function;
}

bool Finish(ModbusTransfer& transfer, ModbusStatus status) {
  transfer.status = status;
  return true;
}

bool ParseFirstRtuReply(QByteArrayView received, RtuCarrier carrier, ModbusTransfer& transfer) {
  if (received.size() < kAddressBytes) return false;
  transfer.reply_node = ByteAt(received, 0);
  transfer.reply_function = ByteAt(received, 1);
  const ModbusStatus status = CheckAddress(transfer, TakeSampleFormat(transfer));

  const bool is_spi = carrier == RtuCarrier::kSpi;
  const bool is_exception = (transfer.reply_function & kModbusExceptionBit) != 0;
  const ReplyLayout layout =
      is_exception ? ReplyLayout{kAddressBytes + 1} : LayoutOf(received, transfer, is_spi ? 2 : 1);
  if (layout.data_length > MostReplyBytes(transfer)) {
    return Finish(transfer, status == ModbusStatus::kGood ? ModbusStatus::kTooLong : status);
  }
  if (received.size() < layout.End() + kModbusCrcBytes) return false;
  // A frame that ends in its own CRC has the CRC 0.
  if (Crc16Modbus(received.first(layout.End() + kModbusCrcBytes)) != 0) {
    return Finish(transfer, is_spi ? ModbusStatus::kBadSpiCrc : ModbusStatus::kBadCrc);
  }
  if (status == ModbusStatus::kGood) StoreReply(received, layout, transfer);
  return Finish(transfer, status);
}

}  // namespace

bool ReadsBits(ModbusFunction function) {
  return function == ModbusFunction::kReadCoils || function == ModbusFunction::kReadDiscreteInputs;
}

QByteArrayView ModbusTransfer::Data() const {
  return platform::BytesOf(data).first(std::clamp<int>(data_length, 0, sizeof data));
}

bool ModbusTransfer::Bit(int index) const {
  return (SwapBytes(data.at(index / 16)) >> index % 16 & 1) != 0;
}

bool ModbusTransfer::IsException() const {
  return status == ModbusStatus::kWrongFunction && reply_function == (static_cast<int>(function) | kModbusExceptionBit);
}

ModbusTransfer WriteRegistersRequest(int node, int start_register, QByteArrayView bytes) {
  const int count = std::min<int>(bytes.size() / 2, ModbusTransfer::kMostRegisters);
  ModbusTransfer transfer{node, ModbusFunction::kWriteRegisters, start_register, count, 2 * count};
  if (count > 0) qFromLittleEndian<std::uint16_t>(bytes.data(), count, transfer.data.data());
  return transfer;
}

int BuildModbusRequest(const ModbusTransfer& transfer, std::span<char> buffer, ModbusForm form) {
  const bool has_data =
      transfer.function == ModbusFunction::kWriteCoils || transfer.function == ModbusFunction::kWriteRegisters;
  const int words = static_cast<int>(transfer.Data().size() / 2);
  const int body_bytes = kRangeFrameBytes + (has_data ? 1 + 2 * words : 0);
  const int length = body_bytes + (form == ModbusForm::kTcp ? kMbapBytes : kModbusCrcBytes);
  if (length >= std::ssize(buffer)) return -1;

  char* out = buffer.data();
  const auto put_byte = [&](int byte) { *out++ = static_cast<char>(byte); };
  const auto put_word = [&](int word) {
    put_byte(word >> 8);
    put_byte(word);
  };
  if (form == ModbusForm::kTcp)
    std::ranges::for_each(std::array<int, 3>{transfer.transaction, 0, body_bytes}, put_word);
  put_byte(transfer.node);
  put_byte(static_cast<int>(transfer.function));
  put_word(transfer.start_register);
  put_word(transfer.register_count);
  if (has_data) {
    put_byte(transfer.data_length);
    std::ranges::for_each(std::span(transfer.data).first(words), put_word);
  }
  if (form == ModbusForm::kRtu) put_word(SwapBytes(Crc16Modbus({buffer.data(), body_bytes})));
  return length;
}

bool ParseRtuReply(QByteArrayView received, RtuCarrier carrier, ModbusTransfer& transfer) {
  if (!transfer.is_check) return ParseFirstRtuReply(received, carrier, transfer);
  for (qsizetype start = 0; start < received.size(); ++start) {
    if (!ParseFirstRtuReply(received.sliced(start), carrier, transfer)) continue;
    const bool is_whole = transfer.IsException() || transfer.data_length == MostReplyBytes(transfer);
    if (transfer.IsAnswered() && is_whole) return true;
  }
  transfer.status = ModbusStatus::kPending;
  return false;
}

bool ParseTcpReply(QByteArrayView received, ModbusTransfer& transfer) {
  const std::array<std::uint16_t, 2> opening{qToBigEndian(transfer.transaction), 0};
  const qsizetype start = received.indexOf(platform::BytesOf(opening));
  if (start < 0 || received.size() < start + kMbapBytes + kAddressBytes) return false;
  const QByteArrayView reply = received.sliced(start + kMbapBytes);
  transfer.reply_node = ByteAt(reply, 0);
  transfer.reply_function = ByteAt(reply, 1);
  const ModbusStatus status = CheckAddress(transfer, transfer.reply_function);
  if (status != ModbusStatus::kGood) return Finish(transfer, status);

  const ReplyLayout layout = LayoutOf(reply, transfer, 2);
  if (layout.data_length > MostReplyBytes(transfer)) return Finish(transfer, ModbusStatus::kTooLong);
  if (reply.size() < layout.End()) return false;
  StoreReply(reply, layout, transfer);
  return Finish(transfer, status);
}

}  // namespace qelora::formats
