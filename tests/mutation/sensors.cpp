// What comes from smart sensors and their gateways.

#include "support/sensors/sensors.h"
#include "formats/crc16.h"
#include "formats/sensor_pages.h"
#include "gateways/mbbridge/tests/tables.h"
#include "mutation/reader.h"
#include "platform/bytes.h"
#include "simulator/json_node.h"
#include "simulator/sensors/sensor_areas.h"

namespace qelora::test {
namespace {

QByteArray SensorRigText() {
  const QStringList channels{SensorChannel("a", 100, "int16", Ramp(), R"("time": true)"),
                             SensorChannel("b", 1, "single", Dc(1))};
  const QString board = SensorBoard("spi", "A1", {SmartSensor(1, channels, R"("events": {"channels": 2})")});
  return QString(R"({"gateway_adapter": "127.0.0.1", "boards": [%1]})").arg(board).toUtf8();
}

bool ReadSensorRig(const QByteArray& bytes) try {
  simulator::ParseSensorRig(bytes);
  return true;
} catch (const simulator::RigError&) {
  return false;
}

const simulator::SensorAreas& SampleAreas() {
  static const auto areas =
      simulator::BuildSensorAreas(simulator::ParseSensorRig(SensorRigText()).boards[0].sensors[0]);
  return areas;
}

bool EditAllPages(const mbbridge::ParameterAreas& areas) {
  for (const formats::SensorPage& page : formats::ReadSensorPages(areas.values, areas.descriptions)) {
    for (const formats::SensorField& field : page.fields) EXPECT_LE(field.offset + field.Bytes(), areas.values.size());
  }
  const auto plan = mbbridge::PlanParameterWrite(areas, QByteArray(areas.values.size(), '\1'), 1, 1, 32);
  EXPECT_EQ(plan.values.size(), areas.values.size());
  return !plan.requests.empty();
}

/// Walks a sensor that has these registers, and takes them as its answer to every poll and as its stream too.
bool WalkSensor(const QByteArray& values) {
  mbbridge::Tables tables;
  const auto answer = [&](mbbridge::SensorTransfer transfer) {
    const QByteArray data = values.mid(2 * transfer.start_register, 2 * transfer.register_count);
    transfer.data = formats::WriteRegistersRequest(0, 0, data).data;
    transfer.data_length = static_cast<int>(data.size());
    transfer.status = formats::ModbusStatus::kGood;
    return tables.replies.ProcessSensorReply(0, transfer);
  };
  for (std::optional next = mbbridge::HeaderRead(1, 0); next;) next = answer(*next);
  while (const auto poll = tables.sensors.SchedulePoll(0, tables.clock.Now())) {
    answer(*poll);
    if (poll->node != 1) break;  // Its events never end.
  }
  tables.replies.ProcessStream(0, values);
  return EditAllPages({values, SampleAreas().descriptions});
}

QByteArray ModbusReplies() {
  const QByteArray rtu = QByteArray::fromHex("07 03 0004 1122 3344");
  return QByteArray(rtu).append(platform::BytesOf(formats::Crc16Modbus(rtu))) + QByteArray::fromHex("0001 0000 0008") +
         rtu;
}

bool ReadModbusReplies(const QByteArray& bytes) {
  formats::ModbusTransfer replies[3];
  std::ranges::fill(replies, formats::ModbusTransfer{.node = 7, .register_count = 2, .transaction = 1});
  formats::ParseRtuReply(bytes, formats::RtuCarrier::kSerial, replies[0]);
  formats::ParseRtuReply(bytes, formats::RtuCarrier::kSpi, replies[1]);
  formats::ParseTcpReply(bytes, replies[2]);
  for (const formats::ModbusTransfer& reply : replies) EXPECT_LE(reply.data_length, 4);
  return replies[1].data_length == 4 && replies[2].data_length == 4;
}

QByteArray SavedChannels() {
  return platform::BytesOf(mbbridge::ChannelRecord{.name = "name", .rate_hz = 10}).toByteArray().repeated(2);
}

bool ReadSavedChannels(const QByteArray& bytes) {
  const std::vector<mbbridge::ChannelRecord> saved = mbbridge::ReadChannelList(AsFile(bytes));
  EXPECT_EQ(mbbridge::MergeChannelList(saved, saved).size(), saved.size());
  return !saved.empty();
}

constexpr Reader kSensorReaders[] = {
    {"SensorRig", SensorRigText, ReadSensorRig},
    {"SensorValues", [] { return SampleAreas().values; }, WalkSensor, 100},
    {"SensorDescriptions", [] { return SampleAreas().descriptions; },
     [](const QByteArray& bytes) {
       return EditAllPages({SampleAreas().values, bytes});
     }},
    {"ModbusReplies", ModbusReplies, ReadModbusReplies},
    {"GatewayHello", [] { return QByteArray("QDCP\0\0\0\x14", 8) + QByteArray(20, '\2'); },
     [](const QByteArray& bytes) { return mbbridge::ParseDiscoveryReply(bytes).has_value(); }},
    {"SavedChannels", SavedChannels, ReadSavedChannels},
};
INSTANTIATE_TEST_SUITE_P(Sensors, Mutants, testing::ValuesIn(kSensorReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
