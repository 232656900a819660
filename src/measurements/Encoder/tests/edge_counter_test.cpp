#include "measurements/Encoder/edge_counter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "support/signals.h"

namespace qelora::encoder {
namespace {

constexpr int kLength = 2500;

/// Ten blocks of pulses between 0 and 5 V, one of which rises at `rise`.
std::vector<float> Pulses(int period, int rise) {
  std::vector<float> samples(10 * kLength);
  for (int k = 0; k < std::ssize(samples); ++k) samples[k] = (k + period - rise % period) % period < period / 2 ? 5 : 0;
  return samples;
}

struct Run {
  Reading last;
  std::vector<float> positions;
  std::vector<float> speeds;
};

/// At 100 marks a unit.
Run CountAll(Parameters parameters, std::span<const float> a, std::span<const float> b, std::span<const float> mark,
             double rate_hz = 25'000) {
  parameters.resolution = 100;
  EdgeCounter counter;
  counter.Configure(parameters);
  Run run;
  for (std::size_t first = 0; first < a.size(); first += kLength) {
    const auto part = [first](std::span<const float> signal) { return signal.subspan(first, kLength); };
    run.last = counter.Count({.a = part(a),
                              .b = part(b),
                              .mark = part(mark),
                              .rate_hz = rate_hz,
                              .continues = first > 0,
                              .a_levels = {10, 0.0003f},
                              .mark_levels = {10, 0.0003f}});
    run.positions.insert(run.positions.end(), counter.Positions().begin(), counter.Positions().end());
    run.speeds.insert(run.speeds.end(), counter.Speeds().begin(), counter.Speeds().end());
  }
  return run;
}

TEST(EdgeCounter, CountsInTheDirectionOfPhaseBWhereverTheBlocksAreCut) {
  const struct {
    Parameters parameters;
    int b_lead;
    double direction;
  } cases[] = {
      {{.auto_threshold = 1}, -62, 1},
      {{.invert = 1, .upper_threshold = 5}, 62, 1},
      {{.use_b = 1, .auto_threshold = 1}, 62, 1},
      {{.use_b = 1, .lower_threshold = 5}, -62, -1},
      {{.use_b = 1, .invert = 1, .auto_threshold = 1}, -62, 1},
  };
  for (const auto& [parameters, b_lead, direction] : cases) {
    for (const int rise : {249, 250, 251, 400}) {
      SCOPED_TRACE(testing::Message() << "B leads by " << b_lead << ", A rises at " << rise);
      const std::vector<float> a = Pulses(250, rise);
      const auto run = CountAll(parameters, a, Pulses(250, rise - b_lead), a);
      EXPECT_EQ(run.last.speed, 1);
      // The very first sample is no edge.
      EXPECT_NEAR(run.last.position, direction, rise == 250 ? 0.0101 : 1e-12);
      for (std::size_t k = 500; k < a.size(); ++k) ASSERT_FLOAT_EQ(run.speeds[k], direction) << k;
      EXPECT_NEAR(run.positions[4000] - run.positions[3000], 0.04 * direction, 1e-6);
      EXPECT_NEAR(run.positions[3001] - run.positions[3000], 0.00004 * direction, 1e-7);
    }
  }
}

TEST(EdgeCounter, CountsSlowEdgesBetweenTwoBlocks) {
  // Where phase A always rises.
  const std::vector<float> a = Pulses(7500, 5000);
  EXPECT_DOUBLE_EQ(CountAll({.use_b = 1, .auto_threshold = 1}, a, Pulses(7500, 3125), a).last.position, 0.035);
}

TEST(EdgeCounter, EveryMarkResetsTheCount) {
  const std::vector<float> a = Pulses(250, 100);
  const Parameters parameters{.use_mark = 1, .auto_threshold = 1};
  EXPECT_DOUBLE_EQ(CountAll(parameters, a, a, Pulses(1000, 0)).last.position, 0.04);
  EXPECT_DOUBLE_EQ(CountAll(parameters, a, a, Pulses(7500, 0)).last.position, 0.1);
}

TEST(EdgeCounter, TimesNothingBeforeTheFirstEdge) {
  const std::vector<float> a = Pulses(250, 100);
  const auto run = CountAll({.upper_threshold = 5}, a, a, a);
  for (int k = 0; k < 350; ++k) ASSERT_EQ(std::isnan(run.speeds[k]), k < 100) << k;
  EXPECT_EQ(run.positions[99], 0);
}

TEST(EdgeCounter, KeepsTheSpeedOfSlowPulsesForTwiceTheLastInterval) {
  std::vector<float> a = Pulses(4000, 1000);
  std::fill(a.begin() + 10'000, a.end(), 0);  // The last one rises at 9000.
  const auto run = CountAll({.upper_threshold = 5}, a, a, a);
  for (int k = 5000; k < 25'000; ++k) ASSERT_FLOAT_EQ(run.speeds[k], k < 17'000 ? 0.0625 : 0) << k;
  EXPECT_FLOAT_EQ(run.positions[13'000], 0.03);
  for (int length = 7500; length <= 25'000; length += kLength) {
    const auto part = std::span(a).first(length);
    EXPECT_FLOAT_EQ(CountAll({.upper_threshold = 5}, part, part, part).last.speed, length < 17'000 ? 0.0625 : 0);
  }
}

TEST(EdgeCounter, PhaseBMayHaveLowerLevels) {
  // Both have stood for a while, on the levels of the moment.
  const auto after_standstill = [](std::vector<float> signal, float factor) {
    std::fill(signal.begin(), signal.begin() + 5100, signal[5100]);
    for (float& sample : signal) sample *= factor;
    return signal;
  };
  for (const float factor : {1.0f, 0.48f}) {
    for (const int b_lead : {62, -62}) {
      const std::vector<float> a = after_standstill(Pulses(250, 100), 1);
      const std::vector<float> b = after_standstill(Pulses(250, 100 - b_lead), factor);
      const Reading reading = CountAll({.use_b = 1, .auto_threshold = 1}, a, b, a).last;
      EXPECT_DOUBLE_EQ(reading.position, b_lead > 0 ? 0.795 : -0.795) << factor;
    }
  }
}

TEST(EdgeCounter, CountsEachSlowPulseOnceWhateverItsShapeAndNoise) {
  // A block holds a part of the swing, which near a crest is less than the noise.
  const std::vector<float> noise = test::UniformNoise(200 * kLength);
  for (const double hz : {0.1, 0.3, 1.0, 3.0}) {
    for (const float peak : {0.0f, 0.003f, 0.1f}) {
      for (const bool is_sine : {true, false}) {
        SCOPED_TRACE(testing::Message() << hz << " Hz, noise " << peak << (is_sine ? ", sine" : ", pulses"));
        const auto phase = [&](double degrees) {
          std::vector<float> samples = test::SineBlock(noise.size(), hz / 25'000, 1, degrees);
          // As a converter of 12 bits gives them, with noise or without.
          std::ranges::transform(samples, noise, samples.begin(), [&](float sample, float n) {
            return std::round(200 * ((is_sine ? sample : sample > 0) + peak * n)) / 200;
          });
          return samples;
        };
        const std::vector<float> a = phase(200);
        EXPECT_NEAR(CountAll({.auto_threshold = 1}, a, a, a).last.position, 0.2 * hz, 0.0101);
        EXPECT_NEAR(CountAll({.use_b = 1, .auto_threshold = 1}, a, phase(290), a).last.position, 0.2 * hz, 0.0101);
      }
    }
  }
}

TEST(EdgeCounter, KeepsThePositionOfSinesThatAreTurnedToAndFroByHand) {
  std::vector<float> a(600 * kLength);
  std::vector<float> b(a.size());
  for (std::size_t i = 0; i < a.size(); ++i) {
    const double pulses = 2 * (1 - std::cos(2 * std::numbers::pi * i / 100'000));
    a[i] = static_cast<float>(2.5 + 0.5 * std::sin(2 * std::numbers::pi * pulses));
    b[i] = static_cast<float>(2.5 + 0.5 * std::cos(2 * std::numbers::pi * pulses));
  }
  EXPECT_NEAR(CountAll({.use_b = 1, .auto_threshold = 1}, a, b, a).last.position, 0, 0.0101);
}

TEST(EdgeCounter, HumIsNoMotionBeforeTheFirstMoveAndAfterAGap) {
  // 5 mV, in which an encoder of 0.5 V stands for a second, turns for two with a gap in between, and stands after
  // another.
  const std::vector<float> noise = test::GaussianNoise(40 * kLength);
  const auto phase = [&](double hum_degrees, int rise) {
    std::vector<float> samples = test::SineBlock(noise.size(), 0.002, 0.005, hum_degrees);
    for (int i = 0; i < std::ssize(samples); ++i) {
      const bool turns = i >= 10 * kLength && i < 30 * kLength;
      samples[i] += 0.001f * noise[i] + (turns && (i - rise + 250) % 250 < 125 ? 0.5f : 0);
    }
    return samples;
  };
  const std::vector<float> a = phase(0, 100), b = phase(60, 38);
  EdgeCounter counter;
  counter.Configure({.resolution = 1, .use_b = 1, .auto_threshold = 1});
  const std::pair<int, double> positions[] = {{10, 0}, {20, 100}, {30, 200}, {40, 200}};
  int block = 0;
  for (const auto& [end, expected] : positions) {
    double position = 0;
    for (bool continues = end == 20; block < end; ++block, continues = true) {
      position = counter
                     .Count({.a = std::span(a).subspan(block * kLength, kLength),
                             .b = std::span(b).subspan(block * kLength, kLength),
                             .rate_hz = 25'000,
                             .continues = continues,
                             .a_levels = {10, 0.0003f}})
                     .position;
    }
    EXPECT_NEAR(position, expected, 1) << end;
  }
}

TEST(EdgeCounter, FindsTheLevelsAnewWhenAutomaticOnesAreSwitchedOffAndOn) {
  // The encoder gets its power after the first block.
  std::vector<float> a = test::SineBlock(10 * kLength, 0.004, 0.5, 10, 2.5);
  std::vector<float> b = test::SineBlock(a.size(), 0.004, 0.5, 100, 2.5);
  for (std::vector<float>* signal : {&a, &b}) std::fill_n(signal->begin(), kLength, 0);
  EdgeCounter counter;
  double position = 0;
  for (int block = 0; block < 10; ++block) {
    if (block == 2) counter.Configure({.resolution = 1, .use_b = 1});
    if (block != 1) counter.Configure({.resolution = 1, .use_b = 1, .auto_threshold = 1});
    position = counter
                   .Count({.a = std::span(a).subspan(block * kLength, kLength),
                           .b = std::span(b).subspan(block * kLength, kLength),
                           .rate_hz = 25'000,
                           .continues = block > 0,
                           .a_levels = {10, 0.0003f}})
                   .position;
  }
  EXPECT_NEAR(position, 80, 1);
}

TEST(EdgeCounter, LosesNoPulseWhoseOffsetDriftsOrWhoseSwingFalls) {
  // 50 Hz of 1 V on 3 V/s, then of 0.1 V.
  std::vector<float> a = test::SineBlock(50 * kLength, 0.002, 1, 10);
  const std::size_t half = a.size() / 2;
  for (std::size_t i = 0; i < a.size(); ++i) a[i] = i < half ? a[i] + 0.00012f * i : 0.1f * a[i] + 7.5f;
  EXPECT_NEAR(CountAll({.auto_threshold = 1}, a, a, a).last.position, 2.5, 0.0101);
}

TEST(EdgeCounter, CountsPulsesUnderARippleNearHalfTheRate) {
  // 50 Hz of 5 V, and 1 V of 11 kHz from a frequency drive.
  std::vector<float> a = Pulses(500, 100);
  std::ranges::transform(a, test::SineBlock(a.size(), 0.44, 1, 1), a.begin(), std::plus());
  EXPECT_DOUBLE_EQ(CountAll({.auto_threshold = 1}, a, a, a).last.position, 0.5);
}

TEST(EdgeCounter, CountsFastTeethOfAWheelThatLacksOne) {
  // 4167 Hz, without each twelfth. The block begins on the first one.
  std::vector<float> a = Pulses(6, 0);
  for (std::size_t i = 0; i < a.size(); ++i) {
    if (i / 6 % 12 == 11) a[i] = 0;
  }
  EXPECT_DOUBLE_EQ(CountAll({.auto_threshold = 1}, a, a, a).last.position, 38.19);
}

TEST(EdgeCounter, TimesItsEdgesAtAnOddRateToo) {
  // 33,333.33 Hz: a block holds 10 or 11 pulses.
  const std::vector<float> a = Pulses(240, 100);
  EXPECT_NEAR(CountAll({.upper_threshold = 5}, a, a, a, 100'000 / 3.0).last.speed, 100'000 / 3.0 / 240 / 100, 1e-9);
}

TEST(EdgeCounter, AMarkHasLevelsOfItsOwn) {
  std::vector<float> a = Pulses(250, 100);
  for (float& sample : a) sample = (sample - 2.5f) / 5;
  for (const Parameters& parameters : {Parameters{.use_mark = 1, .auto_threshold = 1},
                                       Parameters{.use_mark = 1, .upper_threshold = 0.5, .lower_threshold = -0.5}}) {
    // 0 to 5 V, every 30 pulses; the last one comes 10 pulses before the end.
    EXPECT_DOUBLE_EQ(CountAll(parameters, a, a, Pulses(7500, 0)).last.position, 0.1);
    // Noise is no mark.
    std::vector<float> noise = test::UniformNoise(a.size());
    for (float& sample : noise) sample /= 10;
    EXPECT_DOUBLE_EQ(CountAll(parameters, a, a, noise).last.position, 1);
  }
}

TEST(EdgeCounter, NoiseIsNeitherAPulseNorAMark) {
  for (const float peak : {0.001f, 0.02f}) {
    std::vector<float> noise = test::UniformNoise(10 * kLength);
    for (float& sample : noise) sample *= peak;
    // Most blocks lie between two edges.
    std::vector<float> slow = Pulses(7500, 1000);
    std::ranges::transform(slow, noise, slow.begin(), std::plus());
    const Reading reading = CountAll({.use_mark = 1, .auto_threshold = 1}, slow, slow, noise).last;
    EXPECT_DOUBLE_EQ(reading.position, 0.04) << peak;
    EXPECT_NEAR(reading.levels.max - reading.levels.min, 5, 3 * peak) << "as it turned";

    const std::vector<float> sine = test::SineBlock(noise.size(), 0.004, 1, 180);
    EXPECT_DOUBLE_EQ(CountAll({.use_mark = 1}, sine, sine, noise).last.position, 1);
  }
}

/// The position after a signal of 1 kHz, at a mark a unit.
double CountAtLowRate(std::span<const float> signal) {
  constexpr std::size_t kBlock = 100;
  EdgeCounter counter;
  counter.Configure({.resolution = 1, .auto_threshold = 1});
  double position = 0;
  for (std::size_t start = 0; start < signal.size(); start += kBlock) {
    const auto block = signal.subspan(start, kBlock);
    position =
        counter.Count({.a = block, .rate_hz = 1000, .continues = start > 0, .a_levels = {10, 0.00001f}}).position;
  }
  return position;
}

TEST(EdgeCounter, StandsStillUnderHumAndUnderNoiseOfALowRate) {
  std::vector<float> noise = test::GaussianNoise(60'000);
  for (float& sample : noise) sample *= 0.002f;
  for (const std::vector<float>& signal : {noise, test::SineBlock(noise.size(), 0.05, 0.005)}) {
    // It takes a moment to know it.
    EXPECT_LT(CountAtLowRate(signal), 20);
  }
}

TEST(EdgeCounter, CountsNoNoiseOfALowRateWhenTheShaftStops) {
  // 90 pulses of 0.5 V in 3 s, and a rest of 3 s.
  std::vector<float> signal = test::GaussianNoise(300'000);
  for (int i = 0, turning = 0; i < std::ssize(signal); ++i) {
    signal[i] = 0.01f * signal[i] + (turning % 100 * 3 % 100 < 50 ? 0 : 0.5f);
    if (i % 6000 < 3000) ++turning;
  }
  EXPECT_NEAR(CountAtLowRate(signal), 4500, 3);
}

TEST(EdgeCounter, LosesNoPulseOfAWeakSensorWhenTheShaftPauses) {
  // 50 a second, but for half a second in each three.
  std::vector<float> signal;
  for (int i = 0, turning = 0; i < 12'000; ++i) {
    signal.push_back(static_cast<float>(0.02 * std::sin(2 * std::numbers::pi * (0.05 * turning + 0.1))));
    if (i % 3000 < 1000 || i % 3000 >= 1500) ++turning;
  }
  EXPECT_NEAR(CountAtLowRate(signal), 500, 1);
}

}  // namespace
}  // namespace qelora::encoder
