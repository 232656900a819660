#include "measurements/vibgauge/vibration.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "measurements/vibgauge/channels.h"
#include "measurements/vibgauge/settings.h"
#include "measurements/vibgauge/watch.h"
#include "support/signals.h"

namespace qelora::vibgauge {
namespace {

constexpr double kOmega = 2 * std::numbers::pi * 100;

/// A tenth of a second of 100 Hz and amplitude 1, on a constant, at 25 kHz.
std::vector<double> Block() {
  std::vector<double> block(2500);
  for (std::size_t k = 0; k < block.size(); ++k) block[k] = 3 + std::sin(kOmega * k / 25'000);
  return block;
}

std::optional<VibrationChain::Reading> Feed(VibrationChain& chain, int blocks, int read_result = 0) {
  std::optional<VibrationChain::Reading> reading;
  for (int i = 0; i < blocks; ++i) {
    std::vector<double> block = Block();
    reading = chain.Take(block, read_result);
  }
  return reading;
}

TEST(VibrationChain, IntegratesToMillimetres) {
  for (const auto& [unit, millimetres] :
       {std::pair{AccelerationUnit::kMetresPerSecondSquared, 1000.0}, std::pair{AccelerationUnit::kG, 9807.0}}) {
    VibrationChain chain(25'000, unit, kBands[1], 10);
    EXPECT_FALSE(Feed(chain, 99));
    const VibrationChain::Reading reading = Feed(chain, 1).value();
    const PerQuantity<double> amplitudes{1, millimetres / kOmega, millimetres / kOmega / kOmega};
    for (int i = 0; i < kQuantities; ++i) {
      EXPECT_NEAR(ValuesOf(reading, ValueKind::kPeak)[i] / amplitudes[i], 1, 1e-3) << i;
      EXPECT_NEAR(ValuesOf(reading, ValueKind::kAmplitude)[i] / amplitudes[i], 1, 3e-4) << i;
      EXPECT_NEAR(ValuesOf(reading, ValueKind::kRms)[i] / amplitudes[i], 0.7071, 3e-4) << i;
    }
  }
}

TEST(VibrationChain, BadBlocksAreMarkedAndLeaveNoTrace) {
  VibrationChain chain(25'000, AccelerationUnit::kG, kBands[1], 10);
  Feed(chain, 50);
  const VibrationChain::Reading refused = Feed(chain, 10, -14).value();
  EXPECT_TRUE(std::isinf(refused.rms[kVelocity]) && std::isinf(refused.peak[kAcceleration]));
  EXPECT_LT(refused.read_result, 0);

  std::vector<double> block = Block();
  block[7] = INFINITY;
  int tapped = 0;
  chain.Take(block, 0, [&](Quantity, std::span<const double> signal) { tapped += std::isinf(signal[0]); });
  EXPECT_EQ(tapped, kQuantities);
  const VibrationChain::Reading reading = Feed(chain, 9).value();
  EXPECT_NEAR(reading.rms[kAcceleration], 0.7071, 1e-4);
  EXPECT_EQ(reading.read_result, 1);
}

TEST(ChainBatch, GivesEachChainTheReadingsThatItGivesAlone) {
  constexpr int kChannels = 21;
  const auto rate_of = [](int channel) { return channel % 3 == 0 ? 5000 : 25'000; };
  std::vector<VibrationChain> together;
  for (int i = 0; i < kChannels; ++i)
    together.emplace_back(rate_of(i), AccelerationUnit::kG, kBands[1 + i % 2], 1 + i % 2);
  std::vector<VibrationChain> alone = together;
  ChainBatch batch;
  for (int step = 0; step < 25; ++step) {
    const auto read_result = [&](int channel) { return step == 1 && channel == 4 ? -14 : 0; };
    std::array<std::vector<float>, kChannels> blocks;
    std::array<std::optional<VibrationChain::Reading>, kChannels> readings;
    for (int i = 0; i < kChannels; ++i) {
      blocks[i] = test::SineBlock(rate_of(i) / 10, 0.01, 1 + i);
      if (step == 2 && i == 8) blocks[i][5] = INFINITY;
      batch.Add(together[i], blocks[i], read_result(i), readings[i]);
    }
    batch.Run();
    for (int i = 0; i < kChannels; ++i) {
      std::vector<double> block(blocks[i].begin(), blocks[i].end());
      const auto expected = alone[i].Take(block, read_result(i));
      ASSERT_EQ(readings[i].has_value(), expected.has_value());
      if (!expected) continue;
      const auto equal_to = [](const auto& values) {
        return testing::Pointwise(testing::NanSensitiveDoubleEq(), values);
      };
      EXPECT_THAT(readings[i]->peak, equal_to(expected->peak)) << "step " << step << ", channel " << i;
      EXPECT_THAT(readings[i]->rms, equal_to(expected->rms));
      EXPECT_EQ(readings[i]->read_result, expected->read_result);
      EXPECT_TRUE(step < 24 || std::isfinite(readings[i]->rms[kDisplacement]));
    }
  }
}

/// Calls `judge` for each reading of a tone on an offset of 1 g, from its beginning on.
template <typename Function>
void Watch(VibrationChain& chain, double rate_hz, double tone_hz, double amplitude, double duration_s, Function judge) {
  const double omega = 2 * std::numbers::pi * tone_hz / rate_hz;
  std::vector<double> block;
  for (int tenth = 0; tenth < 10 * duration_s; ++tenth) {
    const std::int64_t begin = std::llround(tenth * rate_hz / 10);
    block.resize(std::llround((tenth + 1) * rate_hz / 10) - begin);
    for (std::size_t i = 0; i < block.size(); ++i) block[i] = 1 + amplitude * std::sin(1 + omega * (begin + i));
    judge(tenth / 10.0, chain.Take(block, 0).value());
  }
}

TEST(VibrationChain, HasNoValueBeforeItIsTrue) {
  constexpr double kLongestS[kBands.size()][kQuantities] = {{6, 9, 12}, {0.6, 0.8, 1}, {1.6, 2.2, 2.6}, {3.2, 4.6, 6}};
  for (const double rate_hz : {500.0, 10'000.0, 33'333.0}) {
    for (std::size_t band = 0; band < kBands.size(); ++band) {
      const double high_hz = std::min(kBands[band].high_hz, 0.2 * rate_hz);
      for (const double tone_hz : {1.5 * kBands[band].low_hz, std::sqrt(kBands[band].low_hz * high_hz), high_hz}) {
        VibrationChain chain(rate_hz, AccelerationUnit::kG, kBands[band], 1);
        PerQuantity<double> known_from_s{}, highest{}, last{};
        Watch(chain, rate_hz, tone_hz, 0.1, 20, [&](double time_s, const VibrationChain::Reading& reading) {
          for (const Quantity q : {kAcceleration, kVelocity, kDisplacement}) {
            if (std::isnan(reading.peak[q])) {
              known_from_s[q] = time_s + 0.1;
            } else {
              highest[q] = std::max(highest[q], reading.peak[q]);
            }
            last[q] = time_s < 18 ? 0 : std::max(last[q], reading.peak[q]);
          }
        });
        for (int i = 0; i < kQuantities; ++i) {
          const auto where = testing::Message() << rate_hz << " Hz, band " << band << ", " << tone_hz << " Hz, " << i;
          EXPECT_NEAR(highest[i] / last[i], 1, 0.02) << where;
          EXPECT_LE(known_from_s[i], kLongestS[band][i]) << where;
        }
      }
    }
  }
}

TEST(VibrationChain, MeasuresASlowMachineAtAHighRateToo) {
  constexpr double kRateHz = 100'000, kToneHz = 2, kOmegaOfTone = 2 * std::numbers::pi * kToneHz;
  VibrationChain chain(kRateHz, AccelerationUnit::kG, kBands[0], 1);
  PerQuantity<double> peaks{};
  Watch(chain, kRateHz, kToneHz, 0.1, 15, [&](double time_s, const VibrationChain::Reading& reading) {
    for (int i = 0; time_s > 14 && i < kQuantities; ++i) peaks[i] = std::max(peaks[i], reading.peak[i]);
  });
  const PerQuantity<double> amplitudes{0.1, 980.7 / kOmegaOfTone, 980.7 / kOmegaOfTone / kOmegaOfTone};
  for (int i = 0; i < kQuantities; ++i) EXPECT_NEAR(peaks[i] / amplitudes[i], 1, 0.01) << i;
}

TEST(VibrationChain, GuardsAlsoBetweenPausesThatFollowFasterThanItSettles) {
  const Settings settings{.header = {}, .thresholds = {10, 10, 0.05}};
  VibrationChain chain(10'000, AccelerationUnit::kG, kBands[0], 1);
  int exceeded = 0;
  // 0.1 g are 0.0039 mm, and 3 g are 0.116 mm.
  for (const double amplitude : {0.1, 0.1, 3.0, 0.1}) {
    std::vector<double> block(1000, NAN);
    EXPECT_EQ(Judge(chain.Take(block, 1).value(), kDisplacement, settings), Verdict::kResting);
    Watch(chain, 10'000, 80, amplitude, 3, [&](double time_s, const VibrationChain::Reading& reading) {
      const Verdict verdict = Judge(reading, kDisplacement, settings);
      const bool is_due = amplitude > 1 && time_s > 0.8;
      EXPECT_TRUE(verdict == (is_due ? Verdict::kExceeded : Verdict::kResting) || (amplitude > 1 && !is_due));
      exceeded += verdict == Verdict::kExceeded;
    });
  }
  EXPECT_GT(exceeded, 0);
  EXPECT_EQ(Judge(Feed(chain, 1, -14).value(), kDisplacement, settings), Verdict::kResting) << "it has no value";
}

const frame::ChannelList kChannels({{.unit = "mV"},
                                    {.unit = "m/c^2"},
                                    {.name = "X", .unit = "g", .rate_hz = 25'000, .max_level = 10, .min_level = 3e-4},
                                    {.unit = "g", .own = true}});

TEST(VibSettings, ThresholdsAndPublishedRangesFollowTheChannel) {
  // 10 g at 0.5 Hz, roughly: the most that the sensor can see in any band.
  constexpr float kVelocityLimit = 1e5 / std::numbers::pi, kDisplacementLimit = kVelocityLimit / std::numbers::pi;
  Settings settings{.header = {}, .channel = 2, .band = 1, .thresholds = {11, 1e6, 50}};
  Validate(settings, {kChannels});
  EXPECT_EQ(settings.list_position, 1);
  EXPECT_EQ(settings.thresholds[kAcceleration], 10);
  EXPECT_FLOAT_EQ(settings.thresholds[kVelocity], kVelocityLimit);
  EXPECT_EQ(settings.thresholds[kDisplacement], 50);
  settings.thresholds[kDisplacement] = 1e6;
  Validate(settings, {kChannels});
  EXPECT_FLOAT_EQ(settings.thresholds[kDisplacement], kDisplacementLimit);

  const frame::ChannelList record({{.unit = "g", .rate_hz = 25'000, .max_level = 1, .from_record = true},
                                   {.unit = "g", .rate_hz = 25'000, .max_level = 1, .is_result = true}});
  for (settings.channel = 0; settings.channel < record.Count(); ++settings.channel) {
    Validate(settings, {record});
    EXPECT_EQ(settings.thresholds[kAcceleration], 10) << "a record leaves them as they are, and so does its result";
  }

  const frame::ResultKind velocity = DescribeOutputs(kChannels[2], kBands[0])[kVelocity];
  EXPECT_EQ(velocity.title, "Скорость");
  EXPECT_FLOAT_EQ(velocity.max_level, 265);
  EXPECT_FLOAT_EQ(velocity.min_level, 3.82e-5);
}

}  // namespace
}  // namespace qelora::vibgauge
