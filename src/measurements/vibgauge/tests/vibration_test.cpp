#include "measurements/vibgauge/vibration.h"

#include <gtest/gtest.h>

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
  for (int i = 0; i < kChannels; ++i) together.emplace_back(rate_of(i), AccelerationUnit::kG, kBands[i % 2], 1 + i % 2);
  std::vector<VibrationChain> alone = together;
  ChainBatch batch;
  for (int step = 0; step < 4; ++step) {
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
      EXPECT_EQ(readings[i]->peak, expected->peak) << "step " << step << ", channel " << i;
      EXPECT_EQ(readings[i]->rms, expected->rms);
      EXPECT_EQ(readings[i]->read_result, expected->read_result);
    }
  }
}

TEST(VibrationChain, IsJudgedOnlyOnceItsOvershootHasDiedAway) {
  for (const double rate_hz : {500, 10'000, 32'000}) {
    for (int band = 0; band < std::ssize(kBands); ++band) {
      const double omega = 2 * std::numbers::pi * std::array{50, 100, 100, 5}[band];
      VibrationChain chain(rate_hz, AccelerationUnit::kG, kBands[band], 1);
      std::vector<double> block(rate_hz / 10);
      PerQuantity<double> judged{};
      VibrationChain::Reading reading;
      for (int n = 0; n < (band == 0 ? 50 : 12) * rate_hz;) {
        for (double& sample : block) sample = 1 + 0.1 * std::sin(1 + omega * n++ / rate_hz);
        reading = chain.Take(block, 0).value();
        for (const Quantity q : {kAcceleration, kVelocity, kDisplacement}) {
          if (IsFitToJudge(reading, q, {.header = {}, .band = band})) judged[q] = std::max(judged[q], reading.peak[q]);
        }
      }
      for (int i = 0; i < kQuantities; ++i) {
        EXPECT_NEAR(judged[i] / reading.peak[i], 1, 0.1) << rate_hz << " Hz, band " << band << ", quantity " << i;
      }
    }
  }
}

TEST(VibrationChain, AGapSuspendsTheWatchUntilTheFiltersThatBeganAnewHaveSettled) {
  constexpr int kGap = 1, kRefused = -14;
  VibrationChain chain(25'000, AccelerationUnit::kG, kBands[1], 1);
  const Settings settings{.header = {}, .band = 1};
  ASSERT_TRUE(IsFitToJudge(Feed(chain, 50).value(), kDisplacement, settings));
  EXPECT_FALSE(IsFitToJudge(Feed(chain, 1, kRefused).value(), kDisplacement, settings)) << "it has no value";
  std::vector<double> block = Block();
  chain.Take(block, kGap, [](Quantity, std::span<const double> signal) { EXPECT_TRUE(std::isnan(signal[0])); });
  for (const auto& [blocks, read_result, is_fit] : {std::tuple(1, kGap, false), {5, 0, false}, {15, 0, true}}) {
    const VibrationChain::Reading reading = Feed(chain, blocks, read_result).value();
    EXPECT_EQ(IsFitToJudge(reading, kDisplacement, settings), is_fit) << blocks;
    if (blocks == 15) {
      EXPECT_NEAR(reading.peak[kAcceleration], 1, 1e-3);
    }
  }
}

const frame::ChannelList kChannels({{.unit = "mV"},
                                    {.unit = "m/c^2"},
                                    {.name = "X", .unit = "g", .rate_hz = 25'000, .max_level = 10, .min_level = 3e-4},
                                    {.unit = "g", .own = true}});

TEST(VibSettings, NameOnlyAccelerationsUnlessAHostInsists) {
  const struct {
    int wanted;
    bool has_working, hosted, multi;
    int channel;
  } cases[] = {
      {0, false, false, false, 1}, {0, true, false, false, 2}, {3, true, false, false, 2}, {1, true, false, false, 1},
      {0, true, true, false, 0},   {99, true, true, false, 3}, {-1, true, true, true, -1},
  };
  for (const auto& [wanted, has_working, hosted, multi, channel] : cases) {
    Settings settings{.header = {}, .channel = wanted};
    Validate(settings, {kChannels, {.header = {}, .channel = 2}, has_working, {4242}, hosted, multi});
    EXPECT_EQ(settings.channel, channel) << wanted;
  }
}

TEST(VibSettings, ThresholdsAndPublishedRangesFollowTheChannel) {
  Settings settings{.header = {}, .channel = 2, .thresholds = {11, 1000, 1000}};
  Validate(settings, {kChannels});
  EXPECT_EQ(settings.list_position, 1);
  EXPECT_EQ(settings.thresholds[kAcceleration], 10);
  EXPECT_NEAR(settings.thresholds[kVelocity], 265.26, 0.01);
  EXPECT_NEAR(settings.thresholds[kDisplacement], 4.222, 0.001);

  const frame::ResultKind velocity = DescribeOutputs(kChannels[2], kBands[0])[kVelocity];
  EXPECT_EQ(velocity.title, "Скорость");
  EXPECT_FLOAT_EQ(velocity.max_level, 265);
  EXPECT_FLOAT_EQ(velocity.min_level, 3.82e-5);
}

}  // namespace
}  // namespace qelora::vibgauge
