#include "scenario.h"
#include "server/shared/shared_state.h"
#include "support/process.h"
#include "support/stopped_holder.h"

namespace qelora::test {
namespace {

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

}  // namespace
}  // namespace qelora::test
