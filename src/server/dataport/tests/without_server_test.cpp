#include <gtest/gtest.h>

#include <QSignalSpy>
#include <random>

#include "platform/event_log.h"
#include "platform/registry.h"
#include "server/dataport/dataport.h"
#include "server/shared/server_info.h"
#include "support/home.h"

namespace qelora::dataport {
namespace {

TEST(SampleTime, MapsBackToTheSameSample) {
  std::mt19937_64 random(1);
  for (const float rate_hz : {0.1f, 100.0f, 33333.332f, 48828.125f, 2e6f}) {
    for (int bits = 1; bits <= 50; ++bits) {
      for (int round = 0; round < 100; ++round) {
        const auto index = static_cast<std::int64_t>(random() >> (64 - bits));
        ASSERT_EQ(SampleAtTime(TimeOfSample(index, rate_hz), rate_hz), index) << rate_hz;
      }
    }
  }
}

TEST(Unconnected, AnswersWithCodesAndDefaults) {
  CDataportCtrl port;
  float sample = 0;
  EXPECT_EQ(port.QuanChan(), -1);
  EXPECT_EQ(port.CurrentTime(0), -1);
  EXPECT_LT(port.WorkingTime(), 0);
  EXPECT_EQ(port.GetData(0, 0, 1, {&sample, 1}), -1);
  EXPECT_EQ(port.PutData(0, 1, {&sample, 1}), -1);
  EXPECT_EQ(port.Disconnect(), -1);
  EXPECT_EQ(port.IsFreeChanDac(0), -2);
  EXPECT_EQ(port.Frequency(0), 20000);
  EXPECT_EQ(port.FrequencyDac(0), 20100);
  EXPECT_EQ(port.Sense(0), 0.001f);
  EXPECT_EQ(port.GetAmplify(0), 1);
  EXPECT_EQ(port.Commentary(0) + port.GroupName(0) + port.DacGroupName(-1), "");
  EXPECT_EQ(port.GetICP(1'000'000, 0), -4);
  EXPECT_EQ(port.GetFrequency(-1'000'000), 0);
  EXPECT_EQ(port.GetDataVar(0, 0, 1, 1, QVariant::fromValue(&sample)), 0);
  EXPECT_EQ(port.GetDataVar(0, 0, 1, 1, sample), -15);
  EXPECT_EQ(port.GetDataVar(0, 0, 1, 1, QVariant::fromValue<float*>(nullptr)), -16);

  port.PointAllInfo().FileChan[1].start_time.seconds = 1'362'301'507;
  EXPECT_EQ(port.CurrentTime(-2), 1'362'301'507);
  EXPECT_EQ(port.CurrentTime(-272), -5);
}

TEST(Unconnected, MissingServerIsReportedOnceAndLeavesNothingTaken) {
  const QString folder = test::ScratchPath("");
  platform::RegistryKey(platform::Hive::kLocalMachine).Write("InstallLocation", folder);
  CDataportCtrl port;
  const QSignalSpy alerts(&port, &CDataportCtrl::Alert);
  EXPECT_EQ(port.Connect(), -2);
  ASSERT_EQ(alerts.size(), 1);
  EXPECT_EQ(alerts[0], (QVariantList{folder + "acqserver.exe", "Не найден файл или путь до acqserver.exe"}));
  EXPECT_EQ(platform::ReadEvents(10).size(), 1u);
  EXPECT_EQ(port.PointAllInfo().ServerAlive, server::ServerState::kAbsent);
  EXPECT_EQ(port.PointAllInfo().ClientSlot[1].state, server::SlotState::kFree);
}

TEST(GpsSettings, AreSharedAndKeptWhenAValueOnlyAsks) {
  CDataportCtrl receiver;
  CDataportCtrl reader;
  receiver.enaGPSync(1);
  receiver.advanceGPS(5);
  receiver.satGPS(7);
  receiver.SetShiftGPS(0.25f);
  reader.satGPS(-1);
  EXPECT_EQ(reader.enaGPSync(-1), 1);
  EXPECT_EQ(reader.advanceGPS(0), 5);
  EXPECT_EQ(reader.PointAllInfo().gps_satellites, 7);
  EXPECT_EQ(reader.GetShiftGPS(), 0.25f);
  EXPECT_EQ(reader.enaGPSync(0), 0);
}

TEST(GpsText, PassesBetweenControlsAcrossTheRingsEnd) {
  CDataportCtrl receiver;
  CDataportCtrl reader;
  const QString sentence = "$GPRMC,090507.00,A,5545.00,N,03737.00,E,0.0,0.0,040313,,*3B\r\n";
  for (int round = 0; round < 10; ++round) {
    receiver.PutDataGPS(sentence);
    EXPECT_EQ(reader.GetDataGPS(0), "$");
    EXPECT_EQ(reader.GetDataGPS(5), "GPRMC");
    EXPECT_EQ(reader.GetDataGPS(400), sentence.mid(6));
  }
  EXPECT_EQ(reader.GetDataGPS(400), "");
}

}  // namespace
}  // namespace qelora::dataport
