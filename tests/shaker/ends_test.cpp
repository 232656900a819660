#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>

#include "automation/Regulator/settings.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/shaker/scenario/shaker_scenario.h"
#include "support/suspend.h"

namespace qelora {
namespace {

using namespace std::chrono_literals;
using test::TraceClock;

struct Generator {
  const char* program;
  const char* start_button;
  double longest_queue_s;
  const char* resume_button = "Да";
};

void PrintTo(const Generator& generator, std::ostream* out) {
  *out << generator.program;
}

/// `sweepshake` has its own scenarios.
class OutputScenario : public testing::TestWithParam<Generator>, public test::ShakerScenario {
 protected:
  void AwaitDrive(test::RemoteWindow& program) {
    ASSERT_TRUE(test::WaitFor([&] {
      // A busy computer makes a break longer, and after one of more than 5 s only the user switches on again.
      program.TryPress("OK");  // Regulator says first that it is off.
      program.TryPress(GetParam().resume_button);
      return DrivePeak(TraceClock() - 0.5, TraceClock()) > 0;
    }));
    test::RunEventsFor(1s);  // As long as it takes to fill the queue.
  }

  /// It also keeps the server running.
  test::Client client_;
};

TEST_P(OutputScenario, IsSilentOnceItsProgramStandsStillAndAtOnceWhenItIsKilled) {
  regulator::Settings settings;
  settings.set_value = 1000;  // It is never reached, so the relay stays on.
  test::WriteFile(pathctl::ConfigPath("regul1.cfg"), frame::ToBytes(settings));

  test::RemoteWindow program(GetParam().program);
  program.Press(GetParam().start_button);
  AwaitDrive(program);
  ASSERT_TRUE(test::Suspend(program.process().Id()));
  const double stopped_s = TraceClock();
  EXPECT_EQ(DrivePeak(stopped_s + GetParam().longest_queue_s, stopped_s + 4), 0);
  program.process().Signal(SIGCONT);

  AwaitDrive(program);
  program.process().Kill();
  const double killed_s = TraceClock();
  EXPECT_EQ(DrivePeak(killed_s + 0.2, killed_s + 3), 0);
}

INSTANTIATE_TEST_SUITE_P(, OutputScenario,
                         testing::Values(Generator{"randshake", "Старт", 2}, Generator{"Shock", "Старт", 2.6},
                                         Generator{"shockburst", "Старт", 2.6},
                                         Generator{"Regulator", "Включить", 2, "Включить"}),
                         [](const auto& info) { return std::string(info.param.program); });

TEST(ShakerProgram, EndsWhenItsServerIsLostWhileItStarts) {
  const test::Rig rig(test::StandardShaker());
  const test::Client client;
  test::Process program("randshake");
  // Before that it would start the next server.
  const auto is_served = [](const server::ClientSlotS& slot) {
    return slot.state == server::SlotState::kConnected && slot.ring_mapping != 0;
  };
  const auto& clients = client.PointAllInfo().ClientSlot;
  ASSERT_TRUE(test::WaitFor([&] { return std::ranges::count_if(clients, is_served) > 1; }));
  for (const qint64 server : test::ProcessesInHome("acqserver")) ::kill(static_cast<pid_t>(server), SIGKILL);
  EXPECT_EQ(program.WaitForExit(), 0);
}

}  // namespace
}  // namespace qelora
