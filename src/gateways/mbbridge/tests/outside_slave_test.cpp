// A stock MODBUS slave at the far end of a serial line.

#include <QElapsedTimer>
#include <csignal>

#include "formats/sensor_structures.h"
#include "platform/program.h"
#include "platform/text.h"
#include "scenario.h"
#include "support/modbus_slave/modbus_slave.h"

namespace qelora::mbbridge {
namespace {

constexpr char kThermometer[] = "Температура (7)";

/// Node 7 on a pseudo-terminal: a thermometer of 10 Hz.
class OutsideSlave : public test::ModbusSlave {
 public:
  OutsideSlave() : ModbusSlave(7) {
    PutChannel(0, u"Температура", 21.5f);
    PutIdentity(38);
  }

  void PutChannel(int first_register, QStringView name, float value) {
    Put(first_register, QByteArray::fromHex("4c000d00"));
    Put(first_register + 4, platform::BytesOf(std::array{value, 10.0f}));
    Put(first_register + 8, platform::ToAnsi(u"°C"));
    Put(first_register + 12, platform::ToAnsi(name));
  }

  void PutIdentity(int first_register) {
    Put(first_register, QByteArray::fromHex("44c01800 00000000 01000000 efbe0000 01000000"));
  }

  QString Board() const {
    return QString(R"({"description": "Line", "serial": "A1", "line": 2400, "device": "%1"})").arg(Device());
  }

  /// Nor the checks between them.
  QByteArrayList RequestsButPolls() {
    QByteArrayList requests = Requests();
    requests.removeIf([](const QByteArray& request) {
      return request.startsWith("07 04") || request.startsWith("07 03 00 00 00 03");
    });
    return requests;
  }
};

class SerialSlave : public testing::Test {
 protected:
  OutsideSlave slave_;
  const test::SensorRig rig_{{slave_.Board()}};
  test::Client client_;
};

TEST_F(SerialSlave, BecomesAChannelThatKeepsItsPlaceInTheNextRun) {
  const int channel = WaitForSensor(client_, kThermometer);
  EXPECT_EQ(slave_.RequestsButPolls().first(), "07 03 00 00 00 04 44 6f");
  EXPECT_EQ(client_.Frequency(channel), 10);
  EXPECT_EQ(client_.Conversion(channel), "°C");
  EXPECT_EQ(client_.GroupName(channel), "line a1");
  EXPECT_THAT(client_.ReadNext(channel, 5), testing::Each(21.5f));
  slave_.Put(4, platform::BytesOf(-3.25f));
  EXPECT_TRUE(client_.WaitForLevel(kThermometer, 3, -3.25, 0));
  EXPECT_EQ(
      SensorLogText().count("Найден новый датчик: , адрес: 7, Название интерфейсной платы: line, Сер.номер: a1\n"), 1);
  EXPECT_EQ(SensorLogText("modbusSerNum.log"),
            "Channel name: Температура, node: 7, Interface: line, numFTDI: a1, serialNumber "
            "               1            beef\n");

  const qint64 bridge = test::ProcessesInHome("mbbridge").at(0);
  ::kill(bridge, SIGTERM);
  ASSERT_TRUE(test::WaitFor([&] { return !platform::IsProcessRunning(bridge); }));
  EXPECT_EQ(test::ReadFile(pathctl::ConfigPath("mbbridge.cfg")).size(), 476);
  client_.WaitForNoChannel(kThermometer);

  slave_.is_silent = true;
  const test::Process next_run("mbbridge");
  WaitForSensor(client_, kThermometer, ChannelKind::kOtherPublished);
  slave_.is_silent = false;
  WaitForSensor(client_, kThermometer);
  EXPECT_EQ(client_.QuanChan(), 2);
}

TEST_F(SerialSlave, IsLostWithOneLineAfterTwentySecondsOfSilence) {
  WaitForSensor(client_, kThermometer);
  QElapsedTimer silence;
  silence.start();
  slave_.is_silent = true;
  client_.WaitForNoChannel(kThermometer);
  EXPECT_GT(silence.elapsed(), 19'000);
  EXPECT_EQ(
      SensorLogText().count("\n    Потерян датчик: Температура, Нода: 7, Интерфейсная плата: line, Сер.номер: a1\n"),
      1);
  EXPECT_EQ(test::SensorMapClient()->identities[0].node, 0);
}

TEST_F(SerialSlave, GetsWhatAWriteSlotHoldsAndNothingOfTheBoardPage) {
  const test::SensorMapClient map;
  map.WaitForIdentity(0, 7);
  const qsizetype walk = slave_.RequestsButPolls().size();
  const auto fill_slot = [&](int index, std::int16_t byte_count, std::uint32_t serial) {
    map->write_slots[0][index] = {0, 7, 180, byte_count, serial, "\x34\x12\x78\x56"};
    std::atomic_ref(map->write_slots[0][index].pending) = 1;
  };
  fill_slot(0, 30'000, 0xA1);
  fill_slot(1, 2, 0xA2);
  fill_slot(19, 4, 0xA1);
  ASSERT_TRUE(test::WaitFor([&] { return slave_.Register(91) == 0x5678; }));
  EXPECT_EQ(slave_.Register(90), 0x1234);

  EXPECT_FALSE(map.Read(-1, -1));
  ASSERT_TRUE(map.Read(-1, 0));
  EXPECT_EQ(std::pair(map->value_bytes, map->description_bytes), std::pair(24, 268));
  EXPECT_EQ(Load<int>(map.Field("Заводской номер")), 0xA1);
  for (const auto& [wanted, taken] : {std::pair(4'000'000, 2400), std::pair(19'200, 19'200)}) {
    Store(map.Field("Скорость обмена (бит/с)"), wanted);
    ASSERT_TRUE(map.Write(-1, 0));
    EXPECT_EQ(Load<int>(map.Field("Скорость обмена (бит/с)")), taken);
    EXPECT_EQ(slave_.Baud(), taken);
    EXPECT_EQ(map->boards[0].baud, taken);
  }
  EXPECT_EQ(map->boards[0].serial, 0xA1u);
  EXPECT_THAT(client_.ReadNext(WaitForSensor(client_, kThermometer), 3), testing::Each(21.5f));
  EXPECT_EQ(slave_.RequestsButPolls().size(), walk + 1);
}

TEST(LateSlave, GivesNoChannelTheValuesOfAnotherAndIsFoundAgainWithBoth) {
  constexpr char kDewPoint[] = "Точка росы (7)";
  OutsideSlave slave;
  slave.PutChannel(38, u"Точка росы", -40);
  slave.PutIdentity(76);
  const QString board = slave.Board().replace("2400", "57600");
  const test::SensorRig rig({board});
  test::Client client;
  WaitForSensor(client, kDewPoint);
  slave.time_to_answer = std::chrono::milliseconds(30);
  for (const auto& [name, value] : {std::pair(kDewPoint, -40.0f), std::pair(kThermometer, 21.5f)}) {
    // On a busy machine the slave may answer so late that a gap remains.
    EXPECT_THAT(client.ReadNext(WaitForSensor(client, name), 40),
                testing::AllOf(testing::Contains(value), testing::Each(testing::AnyOf(value, testing::IsNan()))))
        << name;
  }

  rig.Rewrite({});
  client.WaitForNoChannel(kDewPoint);
  slave.time_to_answer = std::chrono::milliseconds(60);
  rig.Rewrite({board});
  for (const char* name : {kThermometer, kDewPoint}) WaitForSensor(client, name);
}

TEST(LateSlave, StillGivesItsValuesAndParameters) {
  OutsideSlave slave;
  const test::SensorRig rig({slave.Board().replace("2400", "57600")});
  test::Client client;
  WaitForSensor(client, kThermometer);
  slave.time_to_answer = std::chrono::milliseconds(60);
  slave.Put(4, platform::BytesOf(-3.25f));
  EXPECT_TRUE(client.WaitForLevel(kThermometer, 3, -3.25, 0));

  const test::SensorMapClient map;
  map->channel = -1;
  map->node = 7;
  map->State() = formats::MapState::kReadRequested;
  EXPECT_TRUE(test::WaitFor([&] { return map->request_start == 96; })) << "the last piece that it has";
}

}  // namespace
}  // namespace qelora::mbbridge
