#include "formats/modbus.h"

#include <gmock/gmock.h>

#include <QtEndian>

#include "formats/board_frame.h"
#include "formats/crc16.h"
#include "platform/bytes.h"

namespace qelora::formats {
namespace {

using enum ModbusFunction;

QByteArray FramedRequest(const ModbusTransfer& transfer, ModbusForm form, std::size_t capacity = 100) {
  std::vector<char> buffer(capacity);
  const int length = BuildModbusRequest(transfer, buffer, form);
  return length < 0 ? "refused" : QByteArray(buffer.data(), length).toHex(' ');
}

QByteArray WithModbusCrc(const char* hex) {
  QByteArray bytes = QByteArray::fromHex(hex);
  return bytes.append(platform::BytesOf(Crc16Modbus(bytes)));
}

TEST(Modbus, RequestsHaveTheStandardsBytes) {
  EXPECT_EQ(FramedRequest({1, kReadHoldingRegisters, 0, 4}, ModbusForm::kRtu), "01 03 00 00 00 04 44 09");
  EXPECT_EQ(FramedRequest({1, kReadHoldingRegisters, 0, 4}, ModbusForm::kRtu, 8), "refused");
  EXPECT_EQ(FramedRequest({.node = 5, .register_count = 4, .transaction = 1}, ModbusForm::kTcp),
            "00 01 00 00 00 06 05 03 00 00 00 04");
  EXPECT_EQ(FramedRequest(WriteRegistersRequest(17, 1, QByteArray::fromHex("0a000201")), ModbusForm::kRtu),
            "11 10 00 01 00 02 04 00 0a 01 02 c6 f0");
}

TEST(Modbus, AnRtuReplyIsJudgedOnlyWhenItIsWhole) {
  using enum ModbusStatus;
  const struct {
    QByteArray reply;
    ModbusStatus status;
    ModbusSamples format = ModbusSamples::kFloats;
    RtuCarrier carrier = RtuCarrier::kSerial;
  } cases[] = {
      {WithModbusCrc("07 04 04 0000 41ac"), kGood},
      {WithModbusCrc("07 0c 04 0000 41ac"), kGood},
      {WithModbusCrc("07 14 04 0000 41ac"), kGood, ModbusSamples::kIntegers},
      {WithModbusCrc("07 1c 0004 0000 41ac"), kGood, ModbusSamples::kIntegers, RtuCarrier::kSpi},
      {WithModbusCrc("08 04 04 0000 41ac"), kWrongNode},
      {WithModbusCrc("07 03 04 0000 41ac"), kWrongFunction},
      {WithModbusCrc("07 84 02"), kWrongFunction},
      {QByteArray::fromHex("07 04 04 0000 41ac 0000"), kBadCrc},
      {QByteArray::fromHex("07 04 0000 0000"), kBadSpiCrc, ModbusSamples::kFloats, RtuCarrier::kSpi},
      {QByteArray::fromHex("07 04 ffff"), kTooLong, ModbusSamples::kFloats, RtuCarrier::kSpi},
  };
  for (const auto& [reply, status, format, carrier] : cases) {
    SCOPED_TRACE(reply.toHex(' ').constData());
    ModbusTransfer transfer{7, kReadInputRegisters, 4, 2};
    for (int size = 0; size < reply.size(); ++size) ASSERT_FALSE(ParseRtuReply(reply.first(size), carrier, transfer));
    ASSERT_TRUE(ParseRtuReply(reply, carrier, transfer));
    EXPECT_EQ(transfer.status, status);
    EXPECT_EQ(transfer.sample_format, format);
    EXPECT_EQ(transfer.IsException(), reply[1] == '\x84');
    EXPECT_EQ(platform::FromBytes<float>(transfer.Data()), status == kGood ? 21.5f : 0);
  }
}

TEST(Modbus, ACheckPassesOverLateRepliesAndStrayBytes) {
  const QByteArray late = WithModbusCrc("07 04 04 0000 41ac");
  for (const char* own : {"07 04 08 0000 41ac 0000 41ac", "07 84 02"}) {
    for (const char* stray : {"", "00", "ff00"}) {
      ModbusTransfer check{.node = 7, .function = kReadInputRegisters, .register_count = 4, .is_check = true};
      EXPECT_FALSE(ParseRtuReply(late + QByteArray::fromHex(stray), RtuCarrier::kSerial, check));
      EXPECT_TRUE(ParseRtuReply(late + WithModbusCrc(own) + QByteArray::fromHex(stray), RtuCarrier::kSerial, check));
      EXPECT_TRUE(check.IsAnswered()) << own << stray;
    }
  }
}

TEST(Modbus, CoilsComeLowestBitFirst) {
  ModbusTransfer transfer{1, kReadCoils, 19, 19};
  ASSERT_TRUE(ParseRtuReply(WithModbusCrc("01 01 03 cd 6b 05"), RtuCarrier::kSerial, transfer));
  std::string bits;
  for (int index = 0; index < 19; ++index) bits += transfer.Bit(index) ? '1' : '0';
  EXPECT_EQ(bits, "1011001111010110101");
}

TEST(Modbus, ATcpReplyIsFoundBehindAStaleOneAndEndsWhereItsCountSays) {
  const ModbusTransfer request{.node = 5, .register_count = 2, .transaction = 0x0102};
  const QByteArray bytes = QByteArray::fromHex("0101 0000 0006 05 03 0002 1111  0102 0000 0000 05 03 0004 5678 1234");
  ModbusTransfer transfer = request;
  for (int size = 0; size < bytes.size(); ++size) ASSERT_FALSE(ParseTcpReply(bytes.first(size), transfer));
  ASSERT_TRUE(ParseTcpReply(bytes + "more", transfer));
  EXPECT_EQ(platform::FromBytes<std::uint32_t>(transfer.Data()), 0x12345678u);

  for (const auto& [hex, status] : {std::pair("0102 0000 0004 05 03 ffff", ModbusStatus::kTooLong),
                                    std::pair("0102 0000 0004 06 03", ModbusStatus::kWrongNode)}) {
    transfer = request;
    ASSERT_TRUE(ParseTcpReply(QByteArray::fromHex(hex), transfer));
    EXPECT_EQ(transfer.status, status);
    EXPECT_TRUE(transfer.Data().isEmpty());
  }
}

TEST(BoardFrame, CarriesItsCrcHighByteFirstAndShowsDamage) {
  BoardFrame frame{.counter = 1, .command = BoardCommand::kReadSectors, .parameters = {100}};
  frame.SetData(QByteArray(512, 'x'));
  frame.Seal();
  const QByteArray bytes = platform::BytesOf(frame).toByteArray();
  EXPECT_EQ(bytes.first(13).toHex(), "0000aa55010000000200000278");
  EXPECT_EQ(qFromBigEndian<std::uint16_t>(bytes.data() + 2108), Crc16Modbus(bytes.sliced(2, 2106)));
  EXPECT_TRUE(frame.IsIntact());
  frame.parameters.back() ^= 1;
  EXPECT_FALSE(frame.IsIntact());
  frame.length = 2049;
  EXPECT_TRUE(frame.Data().isEmpty());
}

}  // namespace
}  // namespace qelora::formats
