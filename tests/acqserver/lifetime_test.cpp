#include <csignal>

#include "platform/registry.h"
#include "platform/text.h"
#include "platform/window.h"
#include "scenario.h"
#include "server/acqserver/client_upkeep.h"
#include "server/pathctl/pathctl.h"
#include "support/process.h"

namespace qelora::test {
namespace {

using testing::Each;
using testing::FloatNear;

bool WaitForNoServer() {
  return WaitFor([] { return ProcessesInHome("acqserver").empty(); });
}

TEST(Lifetime, ASecondServerStepsBackAndTheFirstEndsWithItsLastClient) {
  const Rig rig({.inputs = {Dc(1)}});
  std::optional<Client> first(std::in_place);
  std::optional<Client> last(std::in_place);
  const qint64 server = ServerProcess();
  EXPECT_EQ(Process("acqserver").WaitForExit(), 0);
  first.reset();
  last->WaitSeconds(0, 0.1);
  EXPECT_EQ(ServerProcess(), server);
  EXPECT_EQ(CountInJournal("acqserver Build date: "), 1);

  last.reset();
  EXPECT_TRUE(WaitForNoServer());
  EXPECT_EQ(CountInJournal("acqserver: OnClose - "), 1);
}

TEST(Lifetime, AServerThatKeepsToASourceOfTimeEndsWithItsLastClient) {
  const Rig rig({.inputs = {Dc(1)}, .more_keys = R"("gps": {})"});
  std::optional<Client> client(std::in_place);
  client->WaitSeconds(0, 0.1);
  const std::int64_t start_s = QDateTime::currentSecsSinceEpoch() + 2;
  client->SetStartUTCTime(start_s);
  ASSERT_TRUE(WaitFor([&] { return client->GetStartTime() == start_s && client->CurrentTime(0) > 2.5; }));
  client.reset();
  EXPECT_TRUE(WaitForNoServer());
}

TEST(Lifetime, TheProgramsThatStartWithTheServerDoNotKeepItAlive) {
  const Rig rig({.inputs = {Dc(1)}});
  Client client;
  platform::WriteField(client.PointAllInfo().ClientSlot[1].program_path, u"/opt/netpublish.exe");
  EXPECT_TRUE(WaitForNoServer());
  EXPECT_EQ(client.PointAllInfo().ServerAlive, server::ServerState::kAbsent);
}

TEST(Lifetime, ANewClientReplacesAServerThatWasKilledOrTerminated) {
  const Rig rig({.inputs = {Dc(1)}});
  Client old_client;
  Publisher publisher("survivor", 1000);
  for (const int signal : {SIGKILL, SIGTERM}) {
    old_client.WaitSeconds(0, 0.1);
    const qint64 server = ServerProcess();
    kill(server, signal);
    ASSERT_TRUE(WaitFor([&] { return old_client.NumFileUsed(0) == dataport::UseCode::kServerLost; }));

    Client client;
    EXPECT_THAT(client.ReadNext(0, 100), Each(FloatNear(1000, 0.2f)));
    EXPECT_FALSE(ProcessesInHome("acqserver").contains(server));
    const double end_s = publisher.Append(std::vector<float>(100, signal));
    EXPECT_THAT(old_client.ReadAt(old_client.WaitForChannel("survivor"), end_s, 100), Each(signal));
  }
}

/// A program's main window, with a client in it.
struct Program {
  int close_requests = 0;
  platform::Window window{"program", [this](const platform::Message& message) {
                            close_requests += message.id == platform::WM_CLOSE;
                            return 0;
                          }};
  Client client;

  Program() { client.SetHostWindow(window.Id()); }
};

// The server's own watchdog takes minutes, so a second one with a short period looks after the same slots.
TEST(Watchdog, ClosesAProgramThatMadeNoCallForAWholePeriod) {
  const Rig rig({.inputs = {Dc(1)}});
  Program busy;
  Program idle;
  const auto state = server::SharedState::Open();
  acqserver::ClientUpkeep upkeep(*state, 3);
  const auto run_cycles = [&](int cycles) {
    busy.client.NumFileUsed(busy.client.QuanChan());  // Its only channel has left the list.
    while (cycles-- > 0) upkeep.Run();
  };
  run_cycles(5);
  Program newcomer;
  EXPECT_EQ(CountInJournal("acqserver: Shut down from "), 0);
  run_cycles(1);
  EXPECT_EQ(CountInJournal("acqserver: Shut down from "), 1);
  ASSERT_TRUE(WaitFor([&] { return idle.close_requests == 1; }));
  EXPECT_EQ(busy.close_requests + newcomer.close_requests, 0);
  EXPECT_EQ(CountInJournal("acqserver: Window shutdown"), 0);

  idle.client.Disconnect();
  platform::RegistryKey(platform::Hive::kLocalMachine).Write(pathctl::kDirWatchDogTimer, "1");
  run_cycles(3);
  EXPECT_TRUE(WaitFor([&] { return newcomer.close_requests == 1; }));
  EXPECT_EQ(CountInJournal("acqserver: Window shutdown"), 1);
}

}  // namespace
}  // namespace qelora::test
