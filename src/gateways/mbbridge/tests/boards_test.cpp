// Simulated sensors on RS-485 and SPI boards, through the real server and mbbridge.

#include <QDateTime>
#include <QElapsedTimer>
#include <QSignalSpy>
#include <bit>
#include <csignal>
#include <set>

#include "formats/sensor_pages.h"
#include "formats/time_code.h"
#include "platform/program.h"
#include "platform/text.h"
#include "scenario.h"
#include "server/shared/server_info.h"
#include "support/journal.h"

namespace qelora::mbbridge {
namespace {

using namespace std::chrono_literals;
using test::SensorBoard;
using test::SensorChannel;
using test::SmartSensor;

QString CounterBoard(const QString& kind, const QString& serial, double rate_hz) {
  return SensorBoard(kind, serial, {SmartSensor(2, {SensorChannel(kind, rate_hz, "float", test::Ramp())})});
}

TEST(Boards, CountersLoseNoSampleOnAnOldServerNorDuringAWrite) {
  const test::SensorRig rig({});
  test::Client client;
  client.WaitUntil(0, 5.5);
  rig.Rewrite({CounterBoard("rs485", "1", 100), CounterBoard("spi", "2", 1000)});
  WaitForSensor(client, "spi (2)");
  const int slow = WaitForSensor(client, "rs485 (2)");
  const int fast = WaitForSensor(client, "spi (2)");
  const double from_s = std::max(client.CurrentTime(slow), client.CurrentTime(fast));
  EXPECT_GT(from_s, 5.5);

  const test::Publisher newcomer("rebuilds the list", 100);
  const test::SensorMapClient map;
  ASSERT_TRUE(map.Read(0));
  std::strcpy(map.Field("Место установки"), "roof");
  QElapsedTimer write;
  write.start();
  ASSERT_TRUE(map.Write(0));
  EXPECT_GT(write.elapsed(), 6000);
  EXPECT_STREQ(map.Field("Место установки"), "roof");

  EXPECT_TRUE(CountsUp(client.ReadAt(slow, from_s + 10, 1000)));
  EXPECT_TRUE(CountsUp(client.ReadAt(fast, from_s + 10, 10'000)));
}

TEST(Boards, UnpluggingOneLeavesTheOthersSensorsAliveAndWritable) {
  const test::SensorRig rig({CounterBoard("rs485", "XYZ", 100), CounterBoard("spi", "FFF", 1000)});
  test::Client client;
  const test::SensorMapClient map;
  WaitForSensor(client, "rs485 (2)");
  WaitForSensor(client, "spi (2)");
  EXPECT_EQ(map->boards[0].serial, 268u);
  EXPECT_EQ(map->boards[0].baud, 57'600);

  rig.Rewrite({CounterBoard("spi", "FFF", 1000)});
  client.WaitForNoChannel("rs485 (2)");
  EXPECT_TRUE(CountsUp(client.ReadNext(WaitForSensor(client, "spi (2)"), 500)));
  EXPECT_EQ(SensorLogText().count("Потеряна линия"), 1);
  EXPECT_TRUE(SensorLogText().endsWith("с датчиком: rs485, Нода: 2, Интерфейсная плата: board, Сер.номер: 10c \n"));
  EXPECT_EQ(map->board_count, 1);
  EXPECT_EQ(map->boards[0].serial, 0u);

  ASSERT_TRUE(map.Read(0));
  EXPECT_EQ(map->channel_id, client.ChannelId(1));
  std::set<formats::FieldType> types;
  for (const auto& page : formats::ReadSensorPages(map->Values(), map->Descriptions())) {
    for (const formats::SensorField& field : page.fields) types.insert(field.type);
  }
  EXPECT_EQ(types.size(), 18u);
  Store(map.Field("Порог"), 77);
  ASSERT_TRUE(map.Write(0));
  EXPECT_EQ(Load<int>(map.Field("Порог")), 77);
}

TEST(Boards, AChannelKeepsItsIdentityAndItsPastWhateverOthersComeAndGo) {
  const QString own = CounterBoard("rs485", "5", 100);
  const QString other = CounterBoard("spi", "1", 1000);
  const test::SensorRig rig({own});
  test::Client client;
  const int first_place = WaitForSensor(client, "rs485 (2)");
  const dataport::ChannelRef chosen = client.Ref(first_place).value();
  const double from_s = client.WaitSeconds(first_place, 0.5);
  std::set<int> ids_of_other;
  for (int times = 0; times < 2; ++times) {
    rig.Rewrite({other, own});
    const int place = WaitForSensor(client, "spi (2)");
    ids_of_other.insert(client.ChannelId(place).value());
    EXPECT_EQ(client.Locate(chosen), place + 1);
    rig.Rewrite({own});
    client.WaitForNoChannel("spi (2)");
  }
  EXPECT_EQ(ids_of_other.size(), 1u);
  EXPECT_EQ(client.ChannelId(first_place), chosen.id);
  const double to_s = client.CurrentTime(first_place);
  EXPECT_TRUE(CountsUp(client.ReadAt(first_place, to_s, static_cast<int>((to_s - from_s) * 100))));
}

TEST(Boards, AChangedRateIsToldOnceAndEditsReachOnlyTheSensorThatWasRead) {
  const auto sensor = [](int node) { return SmartSensor(node, {SensorChannel("n", 100, "float", test::Ramp())}); };
  const test::SensorRig rig({SensorBoard("spi", "1", {sensor(1), sensor(2)})});
  test::Client client;
  const test::SensorMapClient map;
  WaitForSensor(client, "n (2)");

  ASSERT_TRUE(map.Read(0));
  Store(map.Field("Порог"), 77);
  ASSERT_TRUE(map.Write(1));
  EXPECT_EQ(map->node, 2);
  EXPECT_EQ(Load<int>(map.Field("Порог")), -3);
  EXPECT_EQ(SensorLogText().count("Запись не выполнена"), 1);

  const QSignalSpy changes(&client, &test::Client::Modify);
  Store(map.Field("Частота, Гц"), 250.0f);
  ASSERT_TRUE(map.Write(1));
  const int channel = WaitForSensor(client, "n (2)");
  EXPECT_EQ(client.Frequency(channel), 250);
  EXPECT_TRUE(CountsUp(client.ReadNext(channel, 250)));
  EXPECT_EQ(changes.count(QVariantList{server::kChannelDescribed}), 1);

  // A name that somebody else changes comes back.
  server::ServerInfoS& info = client.PointAllInfo();
  platform::WriteField(info.ChanParam[info.ChanEntry[channel].ParamIndex].Commentary, u"other");
  WaitForSensor(client, "n (2)");
}

TEST(Boards, TelegramsAndTimeMarksPlaceSamplesAndFastChannelsArePulses) {
  const QString timed = R"("time": true)";
  const test::SensorRig rig(
      {SensorBoard("spi", "1",
                   {SmartSensor(2,
                                {SensorChannel("telegrams", 1000, "float", test::Sine(7, 1), timed),
                                 SensorChannel("marks", 500, "int16", test::Dc(-1234), timed),
                                 SensorChannel("fast", 200'000, "float", test::Ramp()),
                                 SensorChannel("edge", 100'000, "float", test::Ramp())},
                                R"("clock_offset": 0.6)")})});
  test::Client client;
  WaitForSensor(client, "edge (2)", ChannelKind::kPulse);
  const int telegrams = WaitForSensor(client, "telegrams (2)");

  // Around the start of the telegram of a second that is still to come.
  const double second = std::ceil(client.GetStartTime() + client.CurrentTime(telegrams)) + 3;
  std::vector<std::int32_t> words;
  for (const float sample : client.ReadAt(telegrams, second - client.GetStartTime() + 0.1, 200)) {
    words.push_back(std::bit_cast<std::int32_t>(sample));
  }
  const formats::TimeTelegram telegram = formats::DecodeTimeTelegram(words);
  ASSERT_EQ(telegram.result, formats::TelegramResult::kFound);
  EXPECT_EQ(telegram.time_s, second);
  EXPECT_NEAR(telegram.index, 100, 2);

  const auto last_pulse = [&](const QString& name, double* time_s) {
    const int channel = WaitForSensor(client, name, ChannelKind::kPulse);
    int size = 0;
    int index = 0;
    EXPECT_EQ(client.GetInfLast(channel, time_s, &size, &index), 0);
    std::vector<float> pulse(size);
    EXPECT_EQ(client.GetPulse(channel, index, pulse), 0);
    return pulse;
  };
  // By the server's clock alone a pulse could never end in the future.
  EXPECT_TRUE(test::WaitFor([&] {
    double time_s = 0;
    EXPECT_THAT(last_pulse("marks (2)", &time_s), testing::Each(-1234));
    const double lead_s = time_s - client.WorkingTime();
    EXPECT_LT(lead_s, 0.61);
    return lead_s > 0.3;
  }));
  for (const char* name : {"fast (2)", "edge (2)"}) {
    const std::vector<float> pulse = last_pulse(name, nullptr);
    ASSERT_GE(pulse.size(), 250u);
    EXPECT_TRUE(CountsUp(std::span(pulse).last(250)));
  }
}

TEST(Boards, DamagedSpiFramesGiveNoWrongSampleOrTimeAndEndNeitherTheBoardNorTheWalk) {
  const QString sensor = SmartSensor(
      2, {SensorChannel("noisy", 1000, "float", test::Dc(1.5)), SensorChannel("second", 10, "single", test::Dc(2))});
  const test::SensorRig rig({SensorBoard("spi", "1", {sensor}, R"("damage_every": 3)")});
  test::Client client;
  const int second = WaitForSensor(client, "second (2)");
  test::SensorMapClient().WaitForIdentity(0, 2);
  const int noisy = WaitForSensor(client, "noisy (2)");
  EXPECT_THAT(client.ReadNext(noisy, 3000), testing::Each(testing::AnyOf(1.5f, testing::IsNan())));
  for (const int channel : {second, noisy}) {
    EXPECT_TRUE(test::WaitFor([&] { return client.WorkingTime() - client.CurrentTime(channel) < 0.5; }));
  }
}

TEST(Boards, TheClockOfNodeOneIsSetOnlyWhenItIsOverTenSecondsOff) {
  const auto board = [](int offset_s) {
    const QString channel = SensorChannel("c", 10, "single", test::Dc(1));
    return SensorBoard("spi", QString::number(offset_s),
                       {SmartSensor(1, {channel}, QString(R"("clock_offset": %1)").arg(offset_s))});
  };
  const test::SensorRig rig({board(9), board(11)});
  const test::Client client;
  const test::SensorMapClient map;
  const auto can_be_ahead_by = [&](int interface, int lead_s) {
    const qint64 before_s = QDateTime::currentSecsSinceEpoch();
    if (!map.Read(-1, interface, 1)) return false;
    const qint64 time_s = Load<std::uint32_t>(map.Field("Время")) - lead_s;
    return time_s >= before_s - 1 && time_s <= QDateTime::currentSecsSinceEpoch();
  };
  for (const int interface : {0, 1}) map.WaitForIdentity(interface, 1);
  EXPECT_TRUE(test::WaitFor([&] { return can_be_ahead_by(1, 0); }));
  EXPECT_TRUE(can_be_ahead_by(0, 9));
}

TEST(Boards, EventFramesBehindAStrayByteReachTheirMapping) {
  const QString channel = SensorChannel("door", 0.5, "single", test::Dc(1));
  const test::SensorRig rig(
      {SensorBoard("rs485", "1", {SmartSensor(2, {channel, channel}, R"("events": {"channels": 3, "rate": 20})")})});
  test::Client client;
  test::SensorMapClient().WaitForIdentity(0, 2);
  const auto mapping = platform::NamedMapping::OpenExisting(formats::kEventMapName);
  const formats::EventChannel& events = mapping.value().As<formats::EventMap>()->entries[0];
  ASSERT_TRUE(test::WaitFor([&] { return events.write_index >= 10; }));

  EXPECT_EQ(std::tuple(events.interface, events.node, events.channel_count), std::tuple(0, 3, 3));
  for (int slot = 0; slot < 10; ++slot) {
    EXPECT_EQ(Load<int>(events.frames[slot] + 16), slot);
    EXPECT_EQ(std::int64_t{events.sequence[slot + 1]}, slot + 1);
    EXPECT_NEAR(events.first_values[slot] - events.first_values[0] + events.fractions_s[slot] - events.fractions_s[0],
                slot / 20.0, 1e-5);
  }
  // Both channels of the one name have their own place.
  EXPECT_TRUE(test::WaitFor([&] { return client.Commentary(1) == "door (2)" && client.Commentary(2) == "door (2)"; }));
}

TEST(Boards, SensorsKeepTheServersTimeAlsoAfterATimedStart) {
  const test::SensorRig rig(
      {SensorBoard("spi", "1", {SmartSensor(1, {SensorChannel("steady", 100, "float", test::Dc(1))})})});
  test::Client client;
  const int sensor = WaitForSensor(client, "steady (1)");
  const double before_s = client.GetStartTime();
  client.SetStartUTCTime(QDateTime::currentSecsSinceEpoch() + 4);
  ASSERT_TRUE(test::WaitFor([&] { return client.GetStartTime() != before_s && client.WorkingTime() < 0; }));
  test::RunEventsFor(std::chrono::seconds(1));
  EXPECT_EQ(client.CurrentTime(sensor), 0) << "nothing has a time until the start has come";
  ASSERT_TRUE(test::WaitFor([&] { return client.WorkingTime() > 2; }));
  EXPECT_NEAR(client.CurrentTime(sensor), client.WorkingTime(), 0.5);
}

TEST(Boards, PlaybackWithdrawsTheChannelsAndItsEndBringsThemBack) {
  const test::SensorRig rig({CounterBoard("spi", "1", 1000)});
  test::Client client;
  WaitForSensor(client, "spi (2)");
  test::WriteFile(test::ScratchPath("record/sig0001.anp"), "played\r\nFRQ 100\r\nFORMAT f2\r\n");
  test::WriteFile(test::ScratchPath("record/sig0001.ana"), QByteArray(4000, '\0'));
  server::ServerInfoS& info = client.PointAllInfo();
  ASSERT_TRUE(platform::WritePathField(info.ReaderFolder, test::ScratchPath("record/")));
  info.ReaderMode = server::PlaybackMode::kEnter;
  client.WaitForChannel("played");
  client.WaitForNoChannel("spi (2)");
  // Playback waits for who publishes and reads.
  EXPECT_TRUE(std::ranges::none_of(info.ClientSlot, [](const server::ClientSlotS& slot) {
    return slot.kind == server::ConnectKind::kPublisher && slot.reading != 0;
  }));

  info.ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(CountsUp(client.ReadNext(WaitForSensor(client, "spi (2)"), 500)));
}

TEST(BridgeLifetime, ItSavesAndEndsWithItsServerAndStartsNoOther) {
  const test::SensorRig rig({CounterBoard("spi", "1", 1000)});
  test::Client client;
  const int channel = WaitForSensor(client, "spi (2)");
  EXPECT_EQ(test::Process("mbbridge").WaitForExit(), 0);
  const qint64 bridge = test::ProcessesInHome("mbbridge").at(0);

  // It meets the server's end inside a republication, which waits for the stopped server.
  const qint64 server = test::ProcessesInHome("acqserver").at(0);
  server::ServerInfoS& info = client.PointAllInfo();
  ::kill(server, SIGSTOP);
  platform::WriteField(info.ChanParam[info.ChanEntry[channel].ParamIndex].Commentary, u"other");
  // A server that was stopped with the tables locked holds it up before it can ask for anything.
  std::ignore = test::WaitFor([&] { return info.virtual_channels_changed == server::ChangeFlag::kRequested; }, 2s);
  ::kill(server, SIGKILL);
  ASSERT_TRUE(test::WaitFor([&] { return !platform::IsProcessRunning(bridge); }));
  EXPECT_EQ(test::ReadFile(pathctl::ConfigPath("mbbridge.cfg")).size(), 476);
  EXPECT_TRUE(test::ProcessesInHome("acqserver").isEmpty());
  EXPECT_EQ(test::CountInJournal("acqserver Build date"), 1);
}

TEST(BridgeLifetime, WithoutTheServerItStillServesTheMappingAndWithoutTheMappingItKeepsItsFile) {
  const test::SensorRig rig({CounterBoard("spi", "1", 1000)});
  {
    test::Process bridge("mbbridge", {"x-nodataport"});
    const test::SensorMapClient map;
    map.WaitForIdentity(0, 2);
    EXPECT_TRUE(map.Read(-1, 0, 2));
    bridge.Signal(SIGTERM);
    EXPECT_EQ(bridge.WaitForExit(), 0);
  }
  EXPECT_EQ(test::CountInJournal("acqserver"), 0);

  const auto of_other_size = platform::NamedMapping::Open(formats::kEventMapName, 1);
  EXPECT_EQ(test::Process("mbbridge", {"-nodataport"}).WaitForExit(), 1);
  EXPECT_EQ(test::CountInJournal(formats::kEventMapName), 1);
  EXPECT_EQ(test::ReadFile(pathctl::ConfigPath("mbbridge.cfg")).size(), 476);
}

}  // namespace
}  // namespace qelora::mbbridge
