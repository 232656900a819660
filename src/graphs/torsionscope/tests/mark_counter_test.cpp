#include "graphs/torsionscope/mark_counter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/signals.h"

namespace qelora::torsionscope {
namespace {

using encoder::Parameters;
using test::SineBlock;

constexpr int kRate = 25'000;
constexpr Parameters kTwoPhases{.resolution = 1, .use_b = 1, .upper_threshold = 1, .lower_threshold = -1};

struct Motion {
  std::vector<float> positions;
  std::vector<float> speeds;
  encoder::Reading last;
};

/// Feeds blocks of 0.1 s, and checks that every sample comes out once and in time.
Motion Follow(const Parameters& parameters, std::span<const float> a, std::span<const float> b,
              std::span<const float> mark = {}) {
  constexpr int kBlock = kRate / 10;
  MarkCounter counter;
  counter.Configure(parameters);
  Motion motion;
  for (int start = 0; start + kBlock <= std::ssize(a); start += kBlock) {
    motion.last = counter.Count({.a = a.subspan(start, kBlock),
                                 .b = b.subspan(start, kBlock),
                                 .mark = mark.empty() ? mark : mark.subspan(start, kBlock),
                                 .rate_hz = kRate,
                                 .continues = start > 0,
                                 .start = start,
                                 .a_levels = {10, 0.0003f},
                                 .mark_levels = {10, 0.0003f}});
    std::ranges::copy(counter.Positions(), std::back_inserter(motion.positions));
    std::ranges::copy(counter.Speeds(), std::back_inserter(motion.speeds));
    EXPECT_EQ(std::ssize(motion.speeds) + motion.last.pending, start + kBlock);
    EXPECT_LE(motion.last.pending, 0.4 * kRate);
  }
  return motion;
}

std::vector<float> Tone(double seconds, double hz, double degrees = 0, double peak = 1) {
  return SineBlock(std::lround(seconds * kRate), hz / kRate, peak, degrees);
}

TEST(MarkCounter, TakesTheDirectionFromPhaseB) {
  const struct {
    double b_degrees, b_peak;
    int use_b, invert, direction;
  } cases[] = {{-90, 1, 1, 0, 1},   {90, 1, 1, 0, -1}, {-90, 1, 1, 1, -1}, {-90, 0.3, 1, 0, 1},
               {-90, 0.2, 1, 0, 0}, {-15, 1, 1, 0, 0}, {170, 1, 1, 0, 0},  {90, 1, 0, 1, 1}};
  for (const auto& [b_degrees, b_peak, use_b, invert, direction] : cases) {
    SCOPED_TRACE(testing::Message() << b_degrees << "° " << b_peak << ' ' << use_b << invert);
    Parameters parameters = kTwoPhases;
    parameters.use_b = use_b;
    parameters.invert = invert;
    const Motion motion = Follow(parameters, Tone(1, 317.3), Tone(1, 317.3, b_degrees, b_peak));
    EXPECT_NEAR(motion.last.position, direction * 316, direction ? 1 : 0);
    EXPECT_NEAR(motion.last.speed, 317.3, 0.3);
    // Whole samples would err by 1 %. The first interval has no finer length.
    const auto [slowest, fastest] = std::minmax_element(motion.speeds.begin() + 200, motion.speeds.end());
    EXPECT_NEAR(*slowest, direction * 317.3, 0.003 * 317.3);
    EXPECT_NEAR(*fastest, direction * 317.3, 0.003 * 317.3);
  }
}

TEST(MarkCounter, LosesNoMarksOfASlowShaft) {
  for (const double hz : {0.5, 2.0, 3.0, 6.0}) {
    Parameters parameters = kTwoPhases;
    parameters.auto_threshold = hz > 1;
    const Motion motion = Follow(parameters, Tone(10, hz), Tone(10, hz, -90));
    EXPECT_NEAR(motion.last.position, 10 * hz - 1, 1) << hz;
    EXPECT_TRUE(std::ranges::is_sorted(motion.positions)) << hz;
  }
}

TEST(MarkCounter, ASlowShaftKeepsItsSpeedUntilItStops) {
  for (const double hz : {3.0, 4.3, 7.0}) {
    const std::vector<float> a = Tone(4, hz), b = Tone(4, hz, -90);
    for (int length = 2 * kRate; length <= std::ssize(a); length += kRate / 10) {
      const Motion motion = Follow(kTwoPhases, std::span(a).first(length), std::span(b).first(length));
      ASSERT_NEAR(motion.last.speed, hz, 0.003 * hz) << length;
      const auto [slowest, fastest] = std::minmax_element(motion.speeds.begin() + kRate, motion.speeds.end());
      ASSERT_NEAR(*slowest, hz, 0.003 * hz) << length;
      ASSERT_NEAR(*fastest, hz, 0.003 * hz) << length;
    }
    const auto with_stop = [](std::vector<float> tone) {
      tone.resize(6 * kRate, tone.back());
      return tone;
    };
    const Motion motion = Follow(kTwoPhases, with_stop(a), with_stop(b));
    EXPECT_EQ(motion.last.speed, 0);
    EXPECT_EQ(motion.speeds.back(), 0);
  }
}

TEST(MarkCounter, FindsTheLevelsOfASensorWithAnOffsetAtOnce) {
  Parameters parameters = kTwoPhases;
  parameters.auto_threshold = 1;
  const std::vector<float> a = SineBlock(kRate, 100.0 / kRate, 1, 0, 5);
  EXPECT_NEAR(Follow(parameters, a, SineBlock(kRate, 100.0 / kRate, 1, -90, 5)).last.position, 98, 1);
}

TEST(MarkCounter, TimesMarksOnAnOffsetOfAHundredTimesTheirHeight) {
  Parameters parameters = kTwoPhases;
  parameters.auto_threshold = 1;
  const auto sensor = [](double degrees) { return SineBlock(kRate, 317.3 / kRate, 1, degrees, 100); };
  const Motion motion = Follow(parameters, sensor(0), sensor(-90));
  EXPECT_NEAR(motion.last.position, 316, 1);
  const auto [slowest, fastest] = std::minmax_element(motion.speeds.begin() + 200, motion.speeds.end());
  EXPECT_NEAR(*slowest, 317.3, 0.003 * 317.3);
  EXPECT_NEAR(*fastest, 317.3, 0.003 * 317.3);
}

TEST(MarkCounter, GoesOnAtOnceAfterAStandstill) {
  for (const int pause_s : {2, 11}) {
    const auto with_pause = [&](std::vector<float> tone) {
      tone.insert(tone.begin() + kRate, pause_s * kRate, tone[kRate]);
      return tone;
    };
    const Motion motion = Follow(kTwoPhases, with_pause(Tone(2, 100)), with_pause(Tone(2, 100, -90)));
    EXPECT_NEAR(motion.last.position, 198, pause_s > 10 ? 1 : 0);
    EXPECT_EQ(motion.speeds[2 * kRate], 0);
    EXPECT_EQ(motion.positions[2 * kRate], 99);
    const auto moving = std::span(motion.speeds).subspan((1 + pause_s) * kRate + 20);
    EXPECT_NEAR(std::ranges::min(moving), 100, 0.1);
    EXPECT_NEAR(std::ranges::max(moving), 100, 0.1);
  }
}

TEST(MarkCounter, NoiseIsNeitherAPulseNorAMark) {
  std::vector<float> noise = test::UniformNoise(2 * kRate);
  for (float& sample : noise) sample /= 50;
  EXPECT_EQ(Follow({.resolution = 1, .auto_threshold = 1}, noise, noise).last.position, 0);
  const std::vector<float> hum = Tone(2, 50, 0, 0.01), later_hum = Tone(2, 50, -60, 0.01);
  EXPECT_EQ(Follow({.resolution = 1, .use_b = 1, .auto_threshold = 1}, hum, later_hum).last.position, 0);
  const std::vector<float> tone = Tone(2, 100, 180);
  EXPECT_EQ(Follow({.resolution = 1, .use_mark = 1}, tone, tone, noise).last.position, 198);
}

TEST(MarkCounter, KnowsNoPositionAfterAGapUntilAZeroMark) {
  Parameters parameters = kTwoPhases;
  parameters.use_mark = 1;
  MarkCounter counter;
  counter.Configure(parameters);
  const std::vector<float> a = Tone(1, 100, 180);
  const std::vector<float> b = Tone(1, 100, 90);
  const std::vector<float> mark = SineBlock(kRate, 1.0 / kRate, 1, -130);  // It rises after 0.36 s.
  counter.LosePosition();
  for (int start = 0; start < kRate; start += kRate / 10) {
    const auto part = [&](std::span<const float> signal) { return signal.subspan(start, kRate / 10); };
    const encoder::Reading reading = counter.Count({part(a), part(b), part(mark), kRate, start > 0, start});
    EXPECT_NEAR(reading.speed, 100, 0.1);
    EXPECT_EQ(std::isnan(reading.position), start < 0.3 * kRate);
    EXPECT_EQ(std::isnan(counter.Speeds().front()), start == 0);
    EXPECT_NEAR(counter.Speeds().back(), 100, 0.1);
  }
}

TEST(MarkCounter, BeginsAnewAtEachZeroMark) {
  Parameters parameters = kTwoPhases;
  parameters.use_mark = 1;
  // The mark's levels need not be those of phase A.
  for (const double offset : {0.0, 5.0}) {
    const std::vector<float> mark = SineBlock(2 * kRate, 4.0 / kRate, 1, 10, offset);
    const Motion motion = Follow(parameters, Tone(2, 100), Tone(2, 100, -90), mark);
    EXPECT_NEAR(std::ranges::max(motion.positions), 25, 0.01) << offset;
    EXPECT_NEAR(motion.positions[kRate + 125], 0.5, 0.1) << offset;
  }
}

}  // namespace
}  // namespace qelora::torsionscope
