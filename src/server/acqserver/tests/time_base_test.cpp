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
  const double begin_s = state->ledger().time_zero_uptime_s;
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

TEST(TimeBase, GoesByTheFirstModuleAlsoWhereThatBeganAfterTheSecondThatOthersTold) {
  const auto state = SharedState::Open();
  state->info().start_time = {};
  TimeBase base(*state);
  base.PlanStart(false, false);
  const double zero_s = state->info().start_time.InSeconds();
  const double begin_s = state->ledger().time_zero_uptime_s;
  for (double since_s = 0.1; since_s < 1.1; since_s += 0.01) {
    base.FollowTimeCodes({.lead_s = 18, .reached_s = since_s + 18, .is_first = false}, begin_s + since_s);
  }
  base.FollowTimeCodes({.lead_s = -1, .reached_s = 0.1}, begin_s + 1.11);
  EXPECT_NEAR(state->info().start_time.InSeconds(), zero_s - 1, 0.001);
}

TEST(TimeBase, TakesNoModuleThatIsHeldUpForADriftingClock) {
  const auto state = SharedState::Open();
  TimeBase base(*state);
  base.PlanStart(false, false);
  const double begin_s = state->ledger().time_zero_uptime_s;
  const double zero_s = state->ledger().time_zero_uptime_s;
  const auto follow = [&](int from_s, int to_s, auto reached_s) {
    for (int cycle = from_s * 100; cycle < to_s * 100; ++cycle) {
      const double since_s = cycle * 0.01;
      base.FollowTimeCodes({.lead_s = 0, .reached_s = reached_s(since_s)}, begin_s + since_s);
    }
  };
  follow(0, 40, [](double since_s) { return since_s - 0.03; });
  EXPECT_NEAR(state->ledger().time_zero_uptime_s, zero_s, 0.001);
  follow(40, 100, [](double) { return 39.9; });
  EXPECT_NEAR(state->ledger().time_zero_uptime_s, zero_s, 0.001) << "it stands still";
  follow(100, 120, [](double since_s) { return since_s - 5; });
  EXPECT_NEAR(state->ledger().time_zero_uptime_s, zero_s, 0.02) << "it comes late";
  follow(120, 200, [](double since_s) { return since_s - 0.03; });
  EXPECT_NEAR(state->ledger().time_zero_uptime_s, zero_s, 0.001) << "it comes as before";
}

TEST(TimeBase, AStartThatPassedDuringAStopRequestStartsAllModulesTogether) {
  const auto state = SharedState::Open();
  state->info().start_time = {};
  TimeBase base(*state);
  base.PlanStart(false, true);
  const auto ask = [&](std::int64_t in_s) {
    state->info().start_utc_time = static_cast<std::uint64_t>(state->info().start_time.seconds + in_s);
    EXPECT_TRUE(base.GpsAsksForStart());
  };
  ask(5);
  base.PlanStart(false, true);
  base.NoteBegin({.uptime_s = server::UptimeSeconds() - 20});
  const double zero_s = state->info().start_time.InSeconds();

  ask(10);
  const StartPlan late = base.PlanStart(true, true);
  EXPECT_EQ(late.start_ticks, 0u);
  EXPECT_NEAR(late.channel_time_s, 20, 0.5);
  EXPECT_FALSE(base.GpsAsksForStart());
  ask(30);
  const StartPlan timely = base.PlanStart(true, true);
  EXPECT_NE(timely.start_ticks, 0u);
  EXPECT_EQ(timely.channel_time_s, 30);

  // Slow modules were told one after the other while it passed.
  base.NoteBegin({.uptime_s = server::UptimeSeconds(), .was_late = true, .took_turns = true});
  EXPECT_TRUE(base.GpsAsksForStart());
  EXPECT_EQ(base.PlanStart(false, true).start_ticks, 0u);
  EXPECT_EQ(state->info().start_time.InSeconds(), zero_s);
}

TEST(TimeBase, StandsBeforeAStartAlsoAfterAStopRequestThatEndsBeforeIt) {
  const auto state = SharedState::Open();
  state->info().start_time = {};
  TimeBase base(*state);
  base.PlanStart(false, true);
  for (const int in_s : {5, 10}) {
    state->info().start_utc_time = static_cast<std::uint64_t>(state->info().start_time.seconds + in_s);
    ASSERT_TRUE(base.GpsAsksForStart());
    base.PlanStart(false, true);
    if (in_s == 5) base.NoteBegin({.uptime_s = server::UptimeSeconds()});
  }
  base.PlanStart(true, true);
  const double later_s = server::UptimeSeconds() + 3;
  base.AwaitBegin(later_s, true);
  EXPECT_LT(base.ChannelTimeAt(later_s), 0);
}

TEST(TimeBase, ASourceThatHasTimedAStartKeepsTheSteadyClockUntilItHasLongBeenSilent) {
  const auto state = SharedState::Open();
  state->info().start_time = {};
  TimeBase base(*state);
  const double begin_s = server::UptimeSeconds();
  state->info().start_utc_time = 1'700'000'000;
  ASSERT_TRUE(base.GpsAsksForStart());
  base.PlanStart(false, true);
  base.NoteBegin({.uptime_s = begin_s});
  const double gained_s = 20 * 24 * 3600 * 50e-6;
  for (int second = 0; second < 100; ++second) base.FollowSource({.gained_s = gained_s / 100}, begin_s + second);
  EXPECT_NEAR(base.ChannelTimeAt(begin_s + 100), 100 + gained_s, 0.001);

  // After playback the modules are given another start time.
  state->info().start_time = {};
  const double source_s = 1'700'000'000 + server::UptimeSeconds() - begin_s + gained_s;
  const double start_s = static_cast<double>(base.PlanStart(false, true).start_ticks / 10'000'000) - 11'644'473'600.0;
  EXPECT_GT(start_s, source_s + 0.4);
  EXPECT_LT(start_s, source_s + 2);
  base.NoteBegin({.uptime_s = begin_s + 100});

  base.ForgetSilentSource(begin_s + 3000);
  EXPECT_TRUE(base.GoesBySource());
  base.ForgetSilentSource(begin_s + 4000);
  EXPECT_FALSE(base.GoesBySource());
}

TEST(TimeBase, IsNamedAnewWhereTheSourceIsGoneBeforeItsStart) {
  const auto state = SharedState::Open();
  state->info().start_time = {};
  TimeBase base(*state);
  base.PlanStart(false, true);
  const double now_s = state->info().start_time.InSeconds();
  state->info().start_utc_time = static_cast<std::uint64_t>(now_s) + 20;
  ASSERT_TRUE(base.GpsAsksForStart());
  base.PlanStart(false, true);
  EXPECT_EQ(base.PlanStart(false, false).start_ticks, 0u);
  EXPECT_NEAR(state->info().start_time.InSeconds(), now_s, 1);
}

TEST(TimeBase, StartsModulesWithoutASourceByTheComputersClockWhateverToldTheTimeBefore) {
  const auto state = SharedState::Open();
  state->info().start_time = {};
  TimeBase base(*state);
  base.PlanStart(false, false);
  for (const double after_s : {0.0, 0.2}) base.FollowTimeCodes({.lead_s = 300}, server::UptimeSeconds() + after_s);
  for (const char* const before : {"codes of a clock that was never set", "the clock before it was set"}) {
    const std::int64_t start_s = QDateTime::currentSecsSinceEpoch() + 5;
    state->info().start_utc_time = static_cast<std::uint64_t>(start_s);
    ASSERT_TRUE(base.GpsAsksForStart());
    EXPECT_EQ(base.PlanStart(false, false).start_ticks, (start_s + 11'644'473'600) * 10'000'000) << before;
    base.NoteBegin({.uptime_s = server::UptimeSeconds() + 8});
  }
}

TEST(TimeBase, GivesUpAStartThatNeverComes) {
  const auto state = SharedState::Open();
  state->info().start_time = {};
  TimeBase base(*state);
  base.PlanStart(false, true);
  state->info().start_utc_time = static_cast<std::uint64_t>(state->info().start_time.seconds) + 5;
  ASSERT_TRUE(base.GpsAsksForStart());
  EXPECT_NE(base.PlanStart(false, true).start_ticks, 0u);
  const double planned_s = server::UptimeSeconds();
  base.AwaitBegin(planned_s + 60, true);
  EXPECT_FALSE(base.GpsAsksForStart());
  EXPECT_LT(base.ChannelTimeAt(planned_s + 60), 0) << "no program counts time before the start";
  base.AwaitBegin(planned_s + 80, true);
  EXPECT_TRUE(base.GpsAsksForStart());
  EXPECT_EQ(base.PlanStart(false, true).start_ticks, 0u);
  EXPECT_NEAR(base.Now(), 0, 1);
}

}  // namespace
}  // namespace qelora::acqserver
