#include <gmock/gmock.h>

#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "qxadc/device_type.h"
#include "simulator/firmware.h"
#include "simulator/gps_sentences.h"
#include "simulator/rig_file.h"
#include "simulator/simulated_module.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"

namespace qelora::simulator {
namespace {

using namespace std::chrono_literals;

/// A module whose computer starts at 2024-03-05 11:59:59.5 UTC.
struct TimedModule {
  static constexpr std::int64_t kNoonS = 1'709'640'000;

  static ModuleSpec Spec(const QString& keys) {
    return ParseRig(test::RigText({{.inputs = {test::Ramp()}, .more_keys = keys}}))[0];
  }

  explicit TimedModule(const QString& keys)
      : module(Spec(keys), [this] {
          return Instant{time, kNoonS * 1s - 500ms + time};
        }) {}

  QByteArray Receive(std::chrono::nanoseconds duration) {
    time += duration;
    std::array<std::uint8_t, 16384> bytes;
    int count = 0;
    EXPECT_EQ(module.ReadUart(bytes, count), qxadc::kOk);
    return {reinterpret_cast<const char*>(bytes.data()), count};
  }

  std::chrono::nanoseconds time{};
  SimulatedModule module;
};

/// The reports of that class which gpsdecode makes of the sentences.
QJsonArray GpsdReports(const QByteArray& sentences, const QString& kind) {
  const QString path = test::WriteFile(test::ScratchPath("gps.log"), sentences);
  test::Process judge("/bin/sh", {"-c", "gpsdecode < \"$0\"", path});
  EXPECT_EQ(judge.WaitForExit(), 0);
  QJsonArray reports;
  for (const QString& line : judge.ReadAll().split('\n')) {
    const QJsonObject report = QJsonDocument::fromJson(line.toUtf8()).object();
    if (report["class"] == kind) reports.push_back(report);
  }
  return reports;
}

TEST(GpsReceiver, GpsdReadsTheRigsTimePositionAndSatellites) {
  TimedModule rig(R"("gps": {"latitude": -33.9999999999, "longitude": -70.25, "altitude": 512.5, "offset": -7,
                             "satellites": 14, "glonass": 5})");
  rig.module.BufferUart(true);
  const QByteArray sentences = rig.Receive(4400ms);
  const QJsonObject fix = GpsdReports(sentences, "TPV").last().toObject();
  EXPECT_EQ(fix["time"].toString(), "2024-03-05T11:59:56.000Z");
  EXPECT_NEAR(fix["lat"].toDouble(), -34, 1e-7);
  EXPECT_NEAR(fix["lon"].toDouble(), -70.25, 1e-7);
  EXPECT_NEAR(fix["altMSL"].toDouble(), 512.5, 1e-3);
  const QJsonObject sky = GpsdReports(sentences, "SKY").last().toObject();
  EXPECT_EQ(sky["nSat"].toInt(), 19);
  EXPECT_EQ(sky["uSat"].toInt(), 17);

  const qxadc::DeviceInfoBlock block = rig.module.GetData();
  EXPECT_EQ(block.device_code, 0x200);
  EXPECT_EQ(block.satellites, 17);
  EXPECT_EQ(block.clock_status, 0x8000 | (TimedModule::kNoonS - 4) % 256);
  rig.module.SetSurroundings(TimedModule::Spec(R"("gps": {"fix": false})").surroundings);
  EXPECT_THAT(rig.Receive(1500ms).toStdString(), testing::HasSubstr("$GPRMC,120005.00,V,,,,,,,050324,,,N*"));
  EXPECT_EQ(rig.module.GetData().clock_synchronised, 0);
  EXPECT_EQ(rig.module.GetData().change_counter, block.change_counter);
}

TEST(GpsReceiver, TheExamplesStandsStillAndYetWandersSlowlyByAMetre) {
  const Rig example = ParseRig(test::ReadFile(QELORA_EXAMPLE_RIG), QFileInfo(QELORA_EXAMPLE_RIG).path());
  std::string sentences;
  for (int second = 0; second < 4 * 3600; second += 8) {
    sentences += GpsSentences(example[0].surroundings.gps.value(), TimedModule::kNoonS + second);
  }
  const QJsonArray fixes = GpsdReports(QByteArray::fromStdString(sentences), "TPV");
  ASSERT_GE(fixes.size(), 1799);
  const struct {
    const char* coordinate;
    double resting_deg;
    double metres_per_degree;
  } cases[] = {{"lat", 55.7522, 111'337}, {"lon", 37.6156, 62'790}};
  for (const auto& axis : cases) {
    const auto metres = [&](int fix) {
      return (fixes[fix][axis.coordinate].toDouble() - axis.resting_deg) * axis.metres_per_degree;
    };
    double squares = 0;
    for (int fix = 1; fix < fixes.size(); ++fix) {
      squares += std::pow(metres(fix), 2);
      EXPECT_NEAR(metres(fix), metres(fix - 1), 1);
    }
    EXPECT_NEAR(std::sqrt(squares / static_cast<double>(fixes.size())), 1, 0.2) << axis.coordinate;
  }
}

TEST(GpsReceiver, KeepsToItsBaudRate) {
  TimedModule slow(R"("gps": {"baud": 2400})");
  slow.module.BufferUart(true);
  EXPECT_EQ(slow.Receive(500ms), "");
  const QByteArray garbled = slow.Receive(1s);
  EXPECT_EQ(garbled.size(), 240);
  EXPECT_FALSE(garbled.contains('$'));
  slow.module.ConfigureUart({.baud = 2400});
  const QByteArray text = slow.Receive(4s);
  EXPECT_TRUE(text.contains("GGA,120002") && text.contains("GGA,120004"));
  EXPECT_FALSE(text.contains("GGA,120003")) << "it was still sending";
}

TEST(GpsReceiver, SendsAFileOnce) {
  const QByteArray bytes("a\0\xFF\r\n", 5);
  TimedModule rig(QString(R"("gps": {"file": "%1"})").arg(test::WriteFile(test::ScratchPath("nmea"), bytes)));
  rig.time += 3s;
  rig.module.BufferUart(true);
  EXPECT_EQ(rig.Receive(3s), bytes);
  EXPECT_THROW(TimedModule::Spec(R"("gps": {"file": "/nowhere"})"), RigError);
}

TEST(PtpClock, OnlyAMasterTakesTheTime) {
  const qxadc::CardCommand command = qxadc::MakeSetDeviceTimeCommand(TimedModule::kNoonS);
  EXPECT_EQ(QByteArray(reinterpret_cast<const char*>(&command), sizeof command),
            QByteArray::fromHex("0304000040000000 01000001000C200F 000065E70940").leftJustified(512, 0));
  for (const QString role : {"master", "slave"}) {
    TimedModule rig(
        QString(R"("ptp": {"role": "%1", "synchronised": false, "offset": -99, "offset_ns": -5})").arg(role));
    rig.module.Send(command);
    rig.time += 2s;
    const qxadc::DeviceInfoBlock block = rig.module.GetData();
    const bool master = role == "master";
    EXPECT_EQ(+block.device_clock_s, TimedModule::kNoonS + (master ? 2 : -98));
    EXPECT_EQ(block.clock_synchronised, master);
    EXPECT_EQ(static_cast<int>(block.ptp_role), master ? 6 : 9);
    EXPECT_EQ(+block.clock_offset_ns, -5);
    EXPECT_EQ(rig.module.BufferUart(true), qxadc::kNotSupported);
  }
}

TEST(Timekeeping, OnlyNervasCalendarKeepsLocalTime) {
  qputenv("TZ", "Asia/Kathmandu");
  Hardware hardware;
  hardware.type = qxadc::kTypeNerva;
  EXPECT_EQ(Firmware(hardware).ClockTime(0), 20'700);
  hardware.type = qxadc::kTypeKalda;
  EXPECT_EQ(Firmware(hardware).ClockTime(0), 0);
  qunsetenv("TZ");
}

TEST(Timekeeping, AModuleStartsByItsOwnClock) {
  for (const char* keys : {R"("gps": {"offset": -300})", R"("gps": {}, "ptp": {"offset": -300})"}) {
    TimedModule rig(keys);
    qxadc::DeviceInfoBlock block = rig.module.GetData();
    block.start_time = (TimedModule::kNoonS - 299 + 11'644'473'600) * 10'000'000;
    rig.module.PutData(block);
    rig.module.Start(qxadc::Side::kAdc);
    rig.time += 1510ms;
    EXPECT_EQ(+rig.module.GetData().flag, 250) << keys;
  }
}

}  // namespace
}  // namespace qelora::simulator
