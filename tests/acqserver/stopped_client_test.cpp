#include <csignal>
#include <future>

#include "platform/program.h"
#include "scenario.h"
#include "server/shared/clients.h"
#include "support/process.h"
#include "support/stopped_holder.h"

namespace qelora::test {
namespace {

using namespace std::chrono_literals;
using server::ChangeFlag;
using testing::Each;

TEST(StoppedClient, PutsChangesOffButCostsNobodyASample) {
  const Rig rig({.inputs = {Ramp()}, .dac_outputs = 1});
  Client client;
  Process stopped("client_peer");
  stopped.WriteLine("ramp stopped 1 10");
  ASSERT_EQ(stopped.ReadLine(), "0");
  Publisher publisher("working", 1000);
  const auto state = server::SharedState::Open();
  server::ServerInfoS& info = state->info();

  for (platform::RobustMutex* mutex : {&state->ledger().holdings[2].mutex, &state->ledger().table_mutex}) {
    Process killed("client_peer");
    killed.WriteLine("ramp killed 1 10");
    ASSERT_EQ(killed.ReadLine(), "0");
    const int channel = client.WaitForChannel("working");
    {
      const StoppedHolder holder(*mutex);
      killed.Kill();
      info.dac_requests_changed = ChangeFlag::kRequested;  // This asks for a restart.
      EXPECT_TRUE(IsRamp(client.ReadNext(0, 10'000), client.MinLevel(0)));
      EXPECT_THAT(client.ReadAt(channel, publisher.Append(std::vector<float>(100, 7)), 100), Each(7));
      EXPECT_EQ(info.dac_requests_changed, ChangeFlag::kRequested);
    }
    ASSERT_TRUE(WaitFor([&] { return info.dac_requests_changed == ChangeFlag::kDone; }));
    client.WaitForNoChannel("killed");
  }
}

TEST(StoppedClient, NoGetterTakesALock) {
  const Rig rig({.inputs = {Ramp()}, .dac_outputs = 1});
  Publisher publisher("mine", 1000);
  ASSERT_EQ(publisher.ConnectDac(0), 0);
  const auto state = server::SharedState::Open();
  std::future<void> asking;
  const StoppedHolder tables(state->ledger().table_mutex);
  const StoppedHolder slot(state->ledger().holdings[server::kFirstClientSlot].mutex);
  asking = std::async(std::launch::async, [&] {
    EXPECT_EQ(publisher.IdChanVirt(0), 2);
    EXPECT_TRUE(publisher.GroupName(2).startsWith("Программа "));
    EXPECT_EQ(publisher.OrderConnected(), 1);
    EXPECT_EQ(publisher.FrequencyDac(0), 100'000);
    EXPECT_TRUE(publisher.DacGroupName(0).endsWith("4242"));
  });
  EXPECT_EQ(asking.wait_for(5s), std::future_status::ready);
}

/// How long a new client may take to learn that it cannot connect.
constexpr auto kLongestConnect = 10s;

TEST(StoppedClient, InsideTheTableLockIsNamedAndOthersStillComeAndGo) {
  const Client client;
  const auto state = server::SharedState::Open();
  Process newcomer("client_peer");
  newcomer.WriteLine("instance");
  ASSERT_EQ(newcomer.ReadLine(), "0");
  dataport::CDataportCtrl leaver;
  ASSERT_EQ(leaver.Connect(), 0);
  {
    std::future<int> leaving;
    const StoppedHolder holder(state->ledger().table_mutex);
    leaving = std::async(std::launch::async, [&] { return leaver.Disconnect(); });
    newcomer.WriteLine("connect");
    ASSERT_EQ(newcomer.ReadLine(kLongestConnect), "-3");
    ASSERT_EQ(leaving.wait_for(kLongestConnect), std::future_status::ready);
    EXPECT_TRUE(WaitFor([] { return CountInJournal(platform::ProgramName() + " держит блокировку") == 1; }));
  }
  newcomer.WriteLine("connect");
  EXPECT_EQ(newcomer.ReadLine(), "0");
  EXPECT_EQ(leaver.Connect(), 0);
  EXPECT_EQ(leaver.OrderConnected(), 2);
}

TEST(StoppedClient, ThatKeepsANewServerFromStartingIsNamedAndNewClientsAreTold) {
  const Client client;
  const auto state = server::SharedState::Open();
  Process newcomer("client_peer");
  {
    const StoppedHolder holder(state->ledger().holdings[server::kFirstClientSlot].mutex);
    ::kill(static_cast<pid_t>(ServerProcess()), SIGKILL);
    ASSERT_TRUE(WaitFor([&] { return server::CurrentServerState(state->info()) != server::ServerState::kRunning; }));
    newcomer.WriteLine("connect");
    ASSERT_EQ(newcomer.ReadLine(3 * kLongestConnect), "-3") << "the start of two programs on a busy machine counts too";
    EXPECT_EQ(CountInJournal(platform::ProgramName() + " держит блокировку"), 1);
  }
  ASSERT_TRUE(WaitFor([&] { return server::CurrentServerState(state->info()) == server::ServerState::kRunning; }));
  newcomer.WriteLine("connect");
  EXPECT_EQ(newcomer.ReadLine(), "0");
}

TEST(StoppedServer, InsideAChangeOfTheListFailsWritersInsteadOfHoldingThem) {
  using dataport::Code;
  const Rig rig({.inputs = {Ramp()}, .dac_outputs = 1});
  Client client;
  Publisher publisher("mine", 1000);
  ASSERT_EQ(publisher.ConnectDac(0), 0);
  ASSERT_EQ(publisher.AddVirtualChannel(1, 1), 0);  // Number 0 now names the output.
  const auto state = server::SharedState::Open();
  const std::vector<float> block(100, 7);
  {
    std::future<void> writing;
    const StoppedHolder holder(state->ledger().holdings[server::kFirstClientSlot + 1].mutex);
    writing = std::async(std::launch::async, [&] {
      EXPECT_EQ(publisher.PutData(0, 1, block), Code::kNoServer);
      EXPECT_EQ(publisher.PutData(1, 1, block), Code::kNoServer);
      EXPECT_EQ(publisher.PutPulse(1, 1, block), Code::kNoServer);
      EXPECT_EQ(publisher.SetGroupName(1, "late"), Code::kNoServer);
      EXPECT_EQ(publisher.SetAttenuation(0, 0.5f), dataport::DacCode::kNotAnswered);
    });
    EXPECT_EQ(writing.wait_for(13s), std::future_status::ready) << "only the first call waits for seconds";
  }
  EXPECT_EQ(publisher.PutData(1, client.CurrentTime(0) + 1, block), Code::kOk);
  EXPECT_EQ(publisher.SetAttenuation(0, 0.5f), Code::kOk);
}

}  // namespace
}  // namespace qelora::test
