#include <gmock/gmock.h>

#include <csignal>
#include <thread>

#include "platform/text.h"
#include "server/dataport/channel_cursor.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/suspend.h"
#include "support/wait.h"

namespace qelora::dataport {
namespace {

TEST(FileMode, FactsComeFromTheHeadersOfThePlayedFiles) {
  test::Client client;
  EXPECT_EQ(client.GroupName(0), "Демо-режим");

  const QString folder = test::ScratchPath("");
  test::WriteFile(folder + "sig0001.anp",
                  "wing\nFRQ 500\nFORMAT f2\nCONVERT g\nSENSE 0.25\nAMPL 4\nREFER 2\nMAXLEVEL 10\nABSVOLT 1e-8\n"
                  "TypeAdc 18\nSerial 3\n");
  // writer's mark of a published channel.
  test::WriteFile(folder + "sig0002.anp", "sum\nFRQ 50\nFORMAT f2\nMAXLEVEL 10\nABSVOLT 1e-8\nTypeAdc -5\n");
  for (const char* name : {"sig0001.ana", "sig0002.ana"}) test::WriteFile(folder + name, QByteArray(4000, 0));
  server::ServerInfoS& info = client.PointAllInfo();
  ASSERT_TRUE(platform::WritePathField(info.ReaderFolder, folder));
  info.ReaderMode = server::PlaybackMode::kEnter;
  ASSERT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 2; }));

  EXPECT_EQ(client.GroupName(0), "Files from " + folder + ";Rinna №3");
  EXPECT_EQ(client.GroupName(1), "Files from " + folder + ";Виртуальный канал");
  EXPECT_EQ(client.ChannelId(1), 1);
  EXPECT_EQ(client.Conversion(0), "g");
  EXPECT_THAT((std::array{client.Frequency(0), client.Sense(0), client.GetAmplify(0), client.Reference(0),
                          client.MaxLevel(0), client.MinLevel(0)}),
              testing::ElementsAre(500, 0.25, 4, 2, 10, testing::FloatEq(1e-5f)));
  EXPECT_FLOAT_EQ(client.MinLevel(1), 1e-8f);

  test::Publisher publisher("derived", 20);
  const int channel = client.WaitForChannel("derived");
  EXPECT_EQ(client.Frequency(channel), 20);
  ASSERT_EQ(publisher.VrtChnInfo(0, "derived", "мм/с", 20, 1e5f, 1e-5f, 1), 0);
  EXPECT_FLOAT_EQ(client.MinLevel(channel), 1e-5f);
  EXPECT_THAT(client.ReadAt(channel, publisher.Append(std::vector{1.0f, 2.0f}), 2), testing::ElementsAre(1, 2));
}

TEST(FileMode, AReaderIsBackOnItsChannelAfterARecordThatWasAskedForAsItLooked) {
  const test::Rig rig({.inputs = {test::Dc(0), test::Dc(0)}});
  test::Client client;
  ChannelCursor reader(client, 1);
  for (const char* name : {"sig0001", "sig0002"}) {
    test::WriteFile(test::ScratchPath("") + name + ".anp", "played\nFRQ 500\n");
    test::WriteFile(test::ScratchPath("") + name + ".ana", QByteArray(4000, 0));
  }
  server::ServerInfoS& info = client.PointAllInfo();
  ASSERT_TRUE(platform::WritePathField(info.ReaderFolder, test::ScratchPath("")));

  const qint64 server = test::ProcessesInHome("acqserver").at(0);
  ASSERT_TRUE(test::Suspend(server));
  const auto time_and_scale = [&] { return std::pair(client.CurrentTime(1), client.Sense(1)); };
  const auto live = time_and_scale();
  info.ReaderMode = server::PlaybackMode::kEnter;
  EXPECT_TRUE(reader.Follow()) << "The live list still stands.";
  EXPECT_FALSE(client.IsPlayed(1));
  EXPECT_EQ(time_and_scale(), live);
  ::kill(server, SIGCONT);
  ASSERT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 2; }));
  EXPECT_FALSE(reader.Follow());
  EXPECT_TRUE(client.IsPlayed(1));
  info.ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 0; }));
  EXPECT_TRUE(reader.Follow());
  EXPECT_EQ(reader.index(), 1);
}

TEST(FileMode, AnOutputThatIsAskedForInARecordIsThereAfterwardsAndHoldsNobodyUpMeanwhile) {
  const test::Rig rig({.inputs = {test::Dc(0)}, .dac_outputs = 1});
  test::Client client;
  test::WriteFile(test::ScratchPath("sig0001.anp"), "played\nFRQ 500\n");
  test::WriteFile(test::ScratchPath("sig0001.ana"), QByteArray(4000, 0));
  server::ServerInfoS& info = client.PointAllInfo();
  ASSERT_TRUE(platform::WritePathField(info.ReaderFolder, test::ScratchPath("")));
  const qint64 server = test::ProcessesInHome("acqserver").at(0);
  ASSERT_TRUE(test::Suspend(server));
  const auto asked_at = std::chrono::steady_clock::now();
  {
    const std::jthread player([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      info.ReaderMode = server::PlaybackMode::kEnter;
    });
    client.SetChanDac(0);
  }
  client.RemChanDac(0);
  ::kill(server, SIGCONT);
  ASSERT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 2; }));
  client.SetChanDac(0);
  client.RemChanDac(0);
  client.SetChanDac(0);
  EXPECT_LT(std::chrono::steady_clock::now() - asked_at, std::chrono::seconds(3));
  info.ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(test::WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kLive; }));
  EXPECT_EQ(info.dac_requests_changed, server::ChangeFlag::kDone) << "a second start would interrupt the live data";
  EXPECT_TRUE(test::WaitFor([&] { return client.Kind(client.IdChanDac(0)) == ChannelKind::kDac; }));
}

TEST(FileMode, WhatAWorkerHasMadeByARecordsTimeIsNotPublishedAfterItsEnd) {
  const test::Rig rig({.inputs = {test::Dc(0)}});
  test::Client client;
  test::Publisher publisher("Result", 1000);
  const int channel = client.WaitForChannel("Result");
  const qint64 server = test::ProcessesInHome("acqserver").at(0);
  ASSERT_TRUE(test::Suspend(server));
  std::jthread([&] {
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    publisher.FollowTimeZeros();
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kLive;
    publisher.PutData(0, 100, std::vector(10, 1.0f));
  }).join();
  ::kill(server, SIGCONT);
  client.WaitSeconds(0, 0.1);
  EXPECT_EQ(client.CurrentTime(channel), 0);
}

}  // namespace
}  // namespace qelora::dataport
