#include <gtest/gtest.h>

#include <QFile>
#include <QSignalSpy>
#include <csignal>
#include <deque>
#include <set>
#include <thread>

#include "platform/folders.h"
#include "platform/program.h"
#include "platform/registry.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"

namespace qelora::dataport {
namespace {

using test::WaitFor;

class Connection : public testing::Test {
 protected:
  static qint64 ServerProcess() {
    QList<qint64> servers;
    EXPECT_TRUE(WaitFor([&] { return (servers = test::ProcessesInHome("acqserver")).size() == 1; }));
    return servers.value(0, std::numeric_limits<pid_t>::max());
  }

  static void InstallAt(const QString& folder) {
    platform::RegistryKey(platform::Hive::kLocalMachine).Write("InstallLocation", folder);
  }

  /// Puts a shell script into the scratch folder in place of a program.
  static void StandIn(const QString& program, const QString& script) {
    const QString path = test::WriteFile(test::ScratchPath(program), ("#!/bin/sh\n" + script + '\n').toUtf8());
    QFile::setPermissions(path, QFile::ReadOwner | QFile::ExeOwner);
    InstallAt(test::ScratchPath(""));
  }

  test::Rig rig_{{.inputs = {test::Dc(1)}}};
};

TEST_F(Connection, TwentyClientsStartedTogetherGetTwentySlotsAndOneServer) {
  const QString log = test::ScratchPath("started");
  StandIn("acqserver", QString("echo server >> %1; exec %2acqserver").arg(log, platform::InstallFolder()));
  StandIn("netpublish", "echo netpublish $1 >> " + log);
  std::deque<test::Process> peers;
  for (int i = 0; i < 20; ++i) peers.emplace_back("client_peer").WriteLine("instance");
  for (test::Process& peer : peers) ASSERT_EQ(peer.ReadLine(), "0");

  for (test::Process& peer : peers) peer.WriteLine("connect\ninstance");
  std::set<int> instances;
  for (test::Process& peer : peers) {
    ASSERT_EQ(peer.ReadLine(), "0");
    instances.insert(peer.ReadLine().toInt());
  }
  EXPECT_EQ(instances.size(), 20u);
  EXPECT_EQ(*instances.begin(), 1);
  EXPECT_EQ(*instances.rbegin(), 20);
  const CDataportCtrl observer;
  const auto is_connected = [](const auto& slot) { return slot.state == server::SlotState::kConnected; };
  EXPECT_EQ(std::ranges::count_if(observer.PointAllInfo().ClientSlot, is_connected), 20);
  EXPECT_TRUE(WaitFor([&] { return test::ReadFile(log).contains("netpublish /q"); }));
  EXPECT_EQ(test::ReadFile(log).count("server"), 1);
}

TEST_F(Connection, ServerEndsWithItsLastClientAndTheNextClientGetsANewOne) {
  test::Client first;
  const qint64 server = ServerProcess();
  const std::uint32_t window = first.PointAllInfo().ServerWnd;
  {
    const test::Client second;
    EXPECT_EQ(second.OrderConnected(), 2);
  }
  first.WaitSeconds(0, 0.1);
  EXPECT_EQ(first.OrderConnected(), 1);

  EXPECT_EQ(first.Disconnect(), 0);
  ASSERT_EQ(first.Connect(), 0);
  EXPECT_NE(first.PointAllInfo().ServerWnd, window);
  EXPECT_TRUE(WaitFor([&] { return !platform::IsProcessRunning(server); }));
  EXPECT_NEAR(first.ReadNext(0, 100).back(), 1000, 1);
}

TEST_F(Connection, AControlThatMayNotStartAServerJoinsOnlyARunningOne) {
  CDataportCtrl follower(nullptr, {.starts_server = false});
  EXPECT_EQ(follower.ConnectVrtCh(1), dataport::ConnectCode::kServerTimedOut);
  EXPECT_TRUE(test::ProcessesInHome("acqserver").isEmpty());
  const test::Client starter;
  EXPECT_EQ(follower.ConnectVrtCh(1), 0);
}

TEST_F(Connection, ServerEndsByItselfAfterItsLastPublisher) {
  test::Publisher publisher("last", 1000);
  const qint64 server = ServerProcess();
  EXPECT_EQ(publisher.DisconnectVrtCh(), 0);
  EXPECT_TRUE(WaitFor([&] { return !platform::IsProcessRunning(server); }));
}

TEST_F(Connection, ThreadsGetSamplesOrCodesWhileTheControlReconnects) {
  test::Client keeper;
  keeper.WaitSeconds(0, 0.1);
  CDataportCtrl port;
  std::atomic<int> blocks_read = 0;
  const auto work = [&](const std::stop_token& stop) {
    std::vector<float> block(100);
    while (!stop.stop_requested()) {
      port.NumFileUsed(0);
      if (port.GetData(0, 0, port.CurrentTime(0), block) == 0) {
        EXPECT_NEAR(block.back(), 1000, 1);
        ++blocks_read;
      }
      port.PutData(0, 1, block);
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
  };
  const std::jthread threads[] = {std::jthread(work), std::jthread(work), std::jthread(work), std::jthread(work)};
  for (int round = 0; round < 10; ++round) {
    ASSERT_EQ(round % 2 ? port.Connect() : port.ConnectVrtCh(1), 0);
    const int before = blocks_read;
    ASSERT_TRUE(WaitFor([&] { return blocks_read > before + 4; }));
    ASSERT_EQ(port.Disconnect(), 0);
  }
}

TEST_F(Connection, KilledServerIsNoticedAndReplaced) {
  test::Client client;
  test::Client bystander;
  ::kill(ServerProcess(), SIGKILL);
  ASSERT_TRUE(WaitFor([&] { return client.NumFileUsed(0) == -1; }));
  EXPECT_EQ(client.CurrentTime(0), -2);
  EXPECT_EQ(client.Disconnect(), -3);

  ASSERT_EQ(client.Connect(), 0);
  EXPECT_EQ(client.NumFileUsed(0), 0);
  EXPECT_NEAR(client.ReadNext(0, 100).back(), 1000, 1);
  EXPECT_NEAR(bystander.ReadNext(0, 100).back(), 1000, 1);
}

TEST_F(Connection, AServerThatIsDyingIsNotTakenForALivingOne) {
  for (int round = 0; round < 5; ++round) {
    const test::Client client;
    ::kill(ServerProcess(), SIGKILL);
    CDataportCtrl newcomer;
    ASSERT_EQ(newcomer.Connect(), 0);
    test::RunEventsFor(std::chrono::milliseconds(100));
    EXPECT_EQ(newcomer.NumFileUsed(0), 0);
  }
}

TEST_F(Connection, ClientKilledWhileStartingTheServerHoldsNobodyUp) {
  StandIn("acqserver", "touch $0.ran; exec sleep 600");
  CDataportCtrl port;
  test::Process starter("client_peer");
  starter.WriteLine("connect");
  ASSERT_TRUE(WaitFor([] { return QFile::exists(test::ScratchPath("acqserver.ran")); }));
  EXPECT_EQ(port.PointAllInfo().ServerAlive, server::ServerState::kStarting);
  starter.Kill();
  InstallAt(platform::InstallFolder());
  EXPECT_EQ(port.Connect(), 0);
}

TEST_F(Connection, ConnectsAgainAfterItsSlotWasLost) {
  test::Client keeper;
  test::Client client;
  client.PointAllInfo().ClientSlot[2].state = server::SlotState::kFree;
  EXPECT_EQ(client.Disconnect(), -2);
  EXPECT_EQ(client.Connect(), 0);
  EXPECT_EQ(keeper.OrderConnected(), 2);
}

TEST_F(Connection, ConnectsAgainAfterTheRingsWereMissing) {
  test::Client keeper;
  const QString rings = platform::RuntimePath(server::kRingMappingName);
  ASSERT_TRUE(QFile::rename(rings, rings + ".aside"));
  CDataportCtrl port;
  EXPECT_EQ(port.Connect(), -7);
  ASSERT_TRUE(QFile::rename(rings + ".aside", rings));
  EXPECT_EQ(port.Connect(), 0);
  float sample = 0;
  EXPECT_EQ(port.GetData(0, 0, keeper.WaitSeconds(0, 0.01), {&sample, 1}), 0);
  EXPECT_EQ(keeper.OrderConnected(), 2);
}

TEST_F(Connection, TheTwoHundredthClientFindsNoSlot) {
  std::deque<test::Client> clients(199);
  EXPECT_EQ(CDataportCtrl().Connect(), -1);
  clients.pop_front();
  CDataportCtrl port;
  EXPECT_EQ(port.ConnectVrtCh(-1), 0);
  EXPECT_EQ(port.InstanceNumber(), 1);
}

TEST_F(Connection, EventsArriveByMessageOrAtTheNextPoll) {
  test::Client client;
  CDataportCtrl polled(nullptr, {.polled_events = true});
  ASSERT_EQ(polled.Connect(), 0);
  const QSignalSpy times(&client, &CDataportCtrl::SetTime);
  const QSignalSpy modes(&client, &CDataportCtrl::FileMode);
  const QSignalSpy polled_times(&polled, &CDataportCtrl::SetTime);
  const QSignalSpy polled_modes(&polled, &CDataportCtrl::FileMode);

  client.TalkAbout(4, 7750);
  client.TalkAbout(2, 1);
  ASSERT_TRUE(WaitFor([&] { return !modes.isEmpty(); }));
  EXPECT_EQ(times, QList<QVariantList>{{7.75f}});
  EXPECT_TRUE(polled_modes.isEmpty());
  polled.NumFileUsed(0);
  polled.CurrentTime(0);
  EXPECT_EQ(polled_modes, QList<QVariantList>{{1}});
  client.TalkAbout(4, 3000);
  polled.NumFileUsed(0);
  EXPECT_TRUE(polled_times.isEmpty()) << "a time that does not fit is not delivered as another";
}

}  // namespace
}  // namespace qelora::dataport
