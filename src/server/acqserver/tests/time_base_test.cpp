#include "server/acqserver/time_base.h"

#include <gtest/gtest.h>

#include <cmath>

#include "server/shared/uptime.h"
#include "support/home.h"

namespace qelora::acqserver {
namespace {

TEST(TimeBase, KeepsToTheSourceOfTheTimeCodesWhileTheComputersClocksStray) {
  constexpr double kSourceAheadS = -2;
  constexpr double kSourceGains = 100e-6;
  const auto state = SharedState::Open();
  TimeBase base(*state);
  base.PlanStart(false, false);
  const double zero_s = state->info().start_time.InSeconds();
  const double begin_s = server::UptimeSeconds();
  for (int cycle = 0; cycle < 20'000; ++cycle) {
    const double since_s = cycle * 0.01;
    const double source_s = zero_s + kSourceAheadS + since_s * (1 + kSourceGains);
    const double late_s = 0.03 + 0.01 * std::abs(std::sin(cycle));
    const bool is_first = state->ledger().has_outside_time == 0;
    const double reached_s = source_s - state->info().start_time.InSeconds() - late_s;
    base.FollowTimeCodes({.lead_s = is_first ? kSourceAheadS : 0, .reached_s = reached_s}, begin_s + since_s);
    if (is_first) continue;
    EXPECT_NEAR(state->info().start_time.InSeconds(), zero_s + kSourceAheadS, 0.001);
    ASSERT_NEAR(state->info().start_time.InSeconds() + base.ChannelTimeAt(begin_s + since_s), source_s, 0.004)
        << since_s;
  }
}

}  // namespace
}  // namespace qelora::acqserver
