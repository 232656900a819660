#include "server/acqserver/devices/timed_start.h"

#include <gtest/gtest.h>

namespace qelora::acqserver {
namespace {

constexpr double kRateHz = 50'000;
constexpr DeviceAddress kFirst{16, 0};
constexpr DeviceAddress kSecond{14, 0};

qxadc::DeviceInfoBlock HasSampled(double seconds) {
  qxadc::DeviceInfoBlock block{};
  block.adc_running = 1;
  block.adc_channel_count = block.adc_sample_words = 1;
  block.adc_rate_hz = kRateHz;
  block.adc_ring_words = kRateHz / 2;
  block.adc_words = static_cast<std::uint64_t>(seconds * kRateHz);
  block.adc_position = static_cast<std::int32_t>(block.adc_words % block.adc_ring_words);
  return block;
}

TEST(TimedStart, TellsWhetherItCameInTimeAndWhoBeganLate) {
  constexpr double kToldS = 100;        // The first one; the second is slow to be told.
  constexpr double kLastToldS = 100.4;  // The first one has gone round its ring when that answers.
  const struct {
    const char* what;
    double first_began_s, second_began_s;
    bool was_late, took_turns;
    double delay_s;  // Of the second.
  } cases[] = {{"in time", 102, 102, false, false, 0},
               {"it had passed", kToldS, kLastToldS, true, true, 0},
               {"the second one's source is behind", 102, 102.3, false, false, 0.3}};
  for (const auto& [what, first_began_s, second_began_s, was_late, took_turns, delay_s] : cases) {
    SCOPED_TRACE(what);
    TimedStart start(kLastToldS, kLastToldS + 0.15);
    start.Await(kFirst, true);
    start.Await(kSecond, true);
    double delayed_s = 0;
    std::optional<TimedBegin> begin;
    for (double now_s = kLastToldS + 0.15; !begin && now_s < 104; now_s += 0.01) {
      EXPECT_EQ(start.Follow(kFirst, HasSampled(std::max(0.0, now_s - first_began_s)), now_s, now_s), 0);
      delayed_s += start.Follow(kSecond, HasSampled(std::max(0.0, now_s - second_began_s)), now_s, now_s);
      begin = start.Result(now_s);
    }
    ASSERT_TRUE(begin);
    EXPECT_NEAR(begin->uptime_s, first_began_s, 0.001);
    EXPECT_EQ(begin->was_late, was_late);
    EXPECT_EQ(begin->took_turns, took_turns);
    EXPECT_NEAR(delayed_s, delay_s, 0.001);
    EXPECT_FALSE(start.Awaits(kSecond));
  }
}

}  // namespace
}  // namespace qelora::acqserver
