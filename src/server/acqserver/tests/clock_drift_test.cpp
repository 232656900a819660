#include "server/acqserver/clock_drift.h"

#include <gtest/gtest.h>

#include <cmath>

namespace qelora::acqserver {
namespace {

const EarlierDrift& LastChange(const SharedState& state) {
  const ClientLedger& ledger = state.ledger();
  return ledger.earlier_drifts[(ledger.drift_changes - 1) % ledger.earlier_drifts.size()];
}

TEST(ClockDrift, IsToldWithinAStepWhateverElseMakesSamplesLate) {
  constexpr double kStartS = 100;
  constexpr double kCycleS = 0.01;
  const struct {
    double fast_by;
    double latency_s;
    bool has_outside_clock = false;
    double was_exact_for_s = 0;
  } modules[] = {{30e-6, 0.002}, {-70e-6, 0.06},    {30e-6, 0.04},           {-70e-6, 0.002},
                 {0, 0, true},   {100e-6, 0, true}, {-100e-6, 0, false, 400}};

  const auto state = SharedState::Open();
  const auto mapping =
      platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {}, platform::NamedMapping::Room::kOnRequest);
  ChannelTable table(*state, *mapping);
  std::vector<Channel> channels;
  for (int index = 0; index < std::ssize(modules); ++index) {
    Channel& channel = channels.emplace_back(Source::kInput);
    channel.entry.Freq = 25'000;
    channel.entry.ChanId = index << 8;
    channel.entry.ModuleIndex = index;
    state->info().Module[index].Info.adc_external_clock = modules[index].has_outside_clock;
  }
  table.Build(channels);
  const auto told_ms = [&](int index) { return state->ledger().drifted_ms[index].Load(); };

  for (ChannelRings* rings : table.Listed()) rings->SkipTo(kStartS);
  ClockDrift drift(*state);
  drift.Begin(table, kStartS);
  int changes = 0;
  for (double run_s = 0; run_s < 1000; run_s += kCycleS) {
    const int before_ms = told_ms(1);
    for (int index = 0; index < std::ssize(modules); ++index) {
      const auto& [fast_by, latency_s, has_outside_clock, was_exact_for_s] = modules[index];
      const double jitter_s = kCycleS * std::abs(std::sin(1000 * run_s + index));
      const bool is_line_slow = index == 1 && (run_s < 4 || (run_s > 500 && run_s < 520));
      // It stands still for 2.5 s, and then makes up for that at twice the pace.
      const double held_up_s = index == 3 ? std::clamp(std::min(run_s - 7.6, 12.6 - run_s), 0.0, 2.5) : 0;
      const double sent_s = std::max(run_s - latency_s - jitter_s - (is_line_slow ? 0.4 : 0) - held_up_s, 0.0);
      table.Listed()[index]->SkipTo(kStartS + sent_s + fast_by * std::max(sent_s - was_exact_for_s, 0.0));
    }
    drift.Look(kStartS + run_s);
    ASSERT_NEAR(told_ms(1), 1000 * 100e-6 * run_s, 22) << run_s;
    ASSERT_EQ(told_ms(3), told_ms(1)) << run_s;
    ASSERT_EQ(told_ms(2), 0) << run_s;
    ASSERT_EQ(told_ms(5), told_ms(4)) << "a cable joins them";
    ASSERT_NEAR(told_ms(6), 1000 * (30e-6 * run_s + 100e-6 * std::max(run_s - 400, 0.0)), 30) << run_s;
    changes += told_ms(1) != before_ms;
  }
  EXPECT_LE(changes, 5);
  const auto loss = [&](int index) { return drift.LossOf(*table.Listed()[index]); };
  EXPECT_NEAR(loss(1), 70e-6, 2e-6);

  std::swap(channels[0], channels[3]);
  table.Build(channels);
  drift.FollowList(table);
  EXPECT_EQ(told_ms(0), told_ms(1)) << "it has only moved in the list";
  const int last_told_ms = told_ms(1);
  for (int start = 0; start < 2; ++start) {  // The second one before a sample has come.
    drift.Begin(table, kStartS + 1000);
    EXPECT_EQ(told_ms(1), 0) << "all modules have started anew";
    EXPECT_NEAR(loss(1), 70e-6, 2e-6) << "and have the same clocks";
    const EarlierDrift& earlier = LastChange(*state);
    EXPECT_EQ(earlier.drifted_ms[1], last_told_ms) << "the samples before that stay where they were";
    EXPECT_NEAR(earlier.until_s, kStartS + 1000, 0.1);
    for (ChannelRings* rings : table.Listed()) rings->SkipTo(kStartS + 1001);
  }
}

TEST(ClockDrift, AFormerRunEndsWhereEachModuleHasStopped) {
  constexpr double kRunS = 1000;
  const auto state = SharedState::Open();
  const auto mapping =
      platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {}, platform::NamedMapping::Room::kOnRequest);
  ChannelTable table(*state, *mapping);
  std::vector<Channel> channels;
  for (const int module : {0, 1}) {
    Channel& channel = channels.emplace_back(Source::kInput);
    channel.entry.Freq = 1000;
    channel.entry.ChanId = module << 8;
    channel.entry.ModuleIndex = module;
  }
  table.Build(channels);
  ClockDrift drift(*state);
  drift.Begin(table, 0);
  const double paces[] = {1, 1.001};
  for (double run_s = 0; run_s < kRunS; run_s += 0.01) {
    for (const int module : {0, 1}) table.Listed()[module]->SkipTo(run_s * paces[module]);
    drift.Look(run_s);
  }
  drift.Begin(table, kRunS);
  const EarlierDrift& run = LastChange(*state);
  for (const int module : {0, 1}) {
    EXPECT_NEAR(run.until_s - run.drifted_ms[module] / 1000.0, kRunS * paces[module], 0.03);
  }

  const int told_ms = run.drifted_ms[1];
  for (const ChannelKind kind : {ChannelKind::kGone, ChannelKind::kAdc}) {
    channels[1].entry.Kind = kind;
    table.Build(channels);
    drift.Begin(table, kRunS);
    drift.Look(kRunS);
    EXPECT_EQ(run.drifted_ms[1], told_ms) << "its samples stay where they were though it has been away";
  }
}

}  // namespace
}  // namespace qelora::acqserver
