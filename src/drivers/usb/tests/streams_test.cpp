#include <numeric>
#include <random>

#include "drivers/common/driver_module.h"
#include "drivers/usb/tests/scripted_device.h"
#include "support/mutator/mutator.h"

namespace qelora::drivers::usb {
namespace {

using qxadc::Side;

std::span<std::int16_t> RingOf(const Bench<>& bench, Side side) {
  const qxadc::DeviceInfoBlock block = bench.driver->GetData();
  return {bench.driver->Buffer(side).As<std::int16_t>(),
          static_cast<std::size_t>(side == Side::kAdc ? block.adc_ring_words : block.dac_ring_words)};
}

/// Blocks with these numbers, all of whose words are the same.
void FeedBlocks(const Bench<>& bench, std::uint64_t first, int count, std::int16_t word = 1) {
  AdcBlock block{};
  block.words.fill(word);
  for (block.number = first; block.number < first + count; ++block.number)
    bench.device->Feed(std::bit_cast<Block>(block));
}

TEST(AdcStream, EachFamilyHasItsRuleForGaps) {
  const struct {
    int type;
    int zero_blocks, first, before, lost, after;
    int kept, filled;  // blocks in the ring
    bool runs_on, is_change;
  } cases[] = {
      {16, 3, 1, 100, 256, 10, 110, 256, true, false}, {16, 0, 1, 100, 257, 10, 100, 0, false, true},
      {16, 0, 1, 10, 5, 20, 30, 5, true, false},       {17, 0, 1, 96, 5, 32, 128, 5, true, false},
      {16, 0, 4, 10, 0, 10, 19, 4, true, false},       {16, 0, 5000, 2, -5001, 10, 10, 0, true, false},
      {10, 16, 1, 80, 3, 16, 112, 3, true, false},     {12, 2, 1, 4, 3, 2, 6, 3, true, false},
      {12, 0, 1, 4, 300, 2, 6, 0, true, true},         {9, 0, 1, 128, 300, 64, 192, 0, true, true},
      {14, 0, 0, 72, 3, 8, 80, 3, true, false},        {14, 0, 0, 72, 301, 8, 80, 0, true, true},
      {16, 0, 1, 10, -1, 10, 19, 0, true, false},      {14, 0, 0, 72, -72, 8, 79, 0, true, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.type << " loses " << c.lost);
    const Bench bench(c.type, Identity(2, 1));
    std::ranges::fill(RingOf(bench, Side::kAdc), -1);
    ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
    const int counter = bench.driver->GetData().change_counter;
    for (int zero = 0; zero < c.zero_blocks; ++zero) FeedBlocks(bench, 0, 1);
    FeedBlocks(bench, c.first, c.before);
    FeedBlocks(bench, c.first + c.before + c.lost, c.after);

    const qxadc::DeviceInfoBlock block = bench.driver->GetData();
    const auto written = RingOf(bench, Side::kAdc).first(block.adc_position);
    EXPECT_EQ(std::ranges::count(written, 1), c.kept * block.adc_block_words);
    EXPECT_EQ(std::ranges::count(written, 0), c.filled * block.adc_block_words);
    EXPECT_EQ(block.adc_running, c.runs_on);
    EXPECT_EQ(block.status, c.runs_on ? 0 : 0x0B0800u);
    EXPECT_EQ(block.change_counter != counter, c.is_change);
  }
}

TEST(AdcStream, PassesOverWhatTheRunBeforeHasLeftInTheModule) {
  constexpr int kOldBlocks = 3;
  for (const Family& family : Families()) {
    for (const bool had_transfer : {true, false}) {
      SCOPED_TRACE(testing::Message() << family.name << " after " << had_transfer << " transfers");
      const Bench bench(family.type, Identity(2, 1));
      const int transfer = bench.block.adc_transfer_blocks;
      const int first = family.type == 14 ? 0 : 1;
      ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
      if (had_transfer) FeedBlocks(bench, first, transfer);
      ASSERT_EQ(bench.driver->Stop(Side::kAdc) | bench.driver->Start(Side::kAdc), 0u);
      FeedBlocks(bench, first + (had_transfer ? transfer : 5), kOldBlocks, 7);
      const int count = (kOldBlocks / transfer + 1) * transfer + transfer - kOldBlocks;
      FeedBlocks(bench, first, count, 2);

      const qxadc::DeviceInfoBlock block = bench.driver->GetData();
      ASSERT_EQ(block.adc_position, count * block.adc_block_words);
      EXPECT_THAT(RingOf(bench, Side::kAdc).first(block.adc_position), testing::Each(2));
    }
  }
}

TEST(AdcStream, TellsOfEveryLostWordHoweverManyGapsThereAre) {
  constexpr int kBlocks = 79;
  constexpr int kToldExactly = 30;
  Bench bench(16, Identity(2, 1));
  ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
  for (int number = 1; number <= kBlocks; number += 2) FeedBlocks(bench, number, 1);
  ASSERT_EQ(bench.driver->PutData(bench.block), 0u);  // Its caller has read it before the first gap.

  const qxadc::DeviceInfoBlock block = bench.driver->GetData();
  ASSERT_EQ(block.adc_words, std::uint64_t{kBlocks} * block.adc_block_words);
  for (int number = 1; number <= kBlocks; ++number) {
    const std::uint64_t word = block.adc_words - std::uint64_t(kBlocks - number + 1) * block.adc_block_words;
    const bool is_told =
        std::ranges::any_of(block.adc_lost, [=](auto lost) { return lost.begin <= word && word < lost.end; });
    const bool is_lost = number % 2 == 0;
    if (is_lost || number == 1 || number > kBlocks - kToldExactly) {
      EXPECT_EQ(is_told, is_lost) << number;
    }
  }
}

TEST(AdcStream, KeepsATenthOfASecondInFlightWrapsAndEndsOnAFault) {
  Bench bench(12, Identity(1, 0, 2));
  EXPECT_EQ(bench.driver->BufferSize(Side::kAdc, 1007), 0x30000u);
  ASSERT_EQ(bench.driver->BufferSize(Side::kAdc, 1100), 0u);
  ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
  EXPECT_GE(bench.device->InFlight(Pipe::kAdc) * 504, 25'000u);
  FeedBlocks(bench, 1, 6);
  const std::int16_t* const ring = bench.driver->Buffer(Side::kAdc).As<std::int16_t>();
  EXPECT_EQ(std::count(ring, ring + 2000, 1), 1100);

  // A stale block must not move a running stream, or give it sizes beyond its buffers.
  bench.block.adc_block_words = bench.block.adc_transfer_blocks = 9999;
  ASSERT_EQ(bench.driver->PutData(bench.block), 0u);
  ExpectFields(bench.driver->GetData(),
               {{10, 2, 1}, {776, 4, 1100}, {784, 4, 6 * 252 - 1100}, {840, 8, 6}, {756, 4, 504}});

  bench.device->Finish(Pipe::kAdc, Outcome::kDone, 512);
  ExpectFields(bench.driver->GetData(), {{10, 2, 0}, {880, 4, 0xA0000}});
  ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
  bench.device->Finish(Pipe::kAdc, Outcome::kFailed);
  ExpectFields(bench.driver->GetData(), {{10, 2, 0}, {880, 4, 0x90000}});
  ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
  EXPECT_EQ(bench.device->resets, 1);
}

TEST(DacStream, SendsTheRingInBlocksAndRinnaBeginsSilent) {
  const struct {
    int type, ring_words, block_words, blocks;
  } cases[] = {{16, 0x10000, 250, 40}, {14, 40'000, 256, 64}, {18, 1100, 250, 2}};
  for (const auto& [type, ring_words, block_words, blocks] : cases) {
    const Bench bench(type, Identity(2, 1));
    ASSERT_EQ(bench.driver->BufferSize(Side::kDac, ring_words), 0u);
    const auto ring = RingOf(bench, Side::kDac);
    std::iota(ring.begin(), ring.end(), 1);
    ASSERT_EQ(bench.driver->Start(Side::kDac), 0u);
    for (int transfer = 0, sent = 0; transfer < 8; ++transfer, bench.device->Finish(Pipe::kDac)) {
      ASSERT_EQ(bench.device->InFlight(Pipe::kDac), 1u);
      const auto bytes = bench.device->Next(Pipe::kDac);
      ASSERT_EQ(bytes.size(), blocks * 512u);
      for (int word = 0; word < blocks * block_words; ++word, ++sent) {
        const std::uint16_t expected = type == 18 && transfer == 0 ? 0 : ring[sent % ring_words];
        ASSERT_EQ(At(bytes[0], word / block_words * 512 + word % block_words * 2), expected)
            << type << " word " << sent;
      }
      EXPECT_EQ(bench.driver->GetData().dac_position, sent % ring_words);
    }
  }
}

TEST(DacStream, WaitsOnlyForAnAdcWhoseRateIsKnown) {
  for (const bool is_external : {false, true}) {
    Bench bench(9, Identity(2, 1));
    bench.block.adc_external_clock = is_external;
    ASSERT_EQ(bench.driver->PutInfo(bench.block), 0u);
    ASSERT_EQ(bench.driver->Start(Side::kDac), 0u);
    for (int transfer = 0; transfer < 100 && bench.device->InFlight(Pipe::kDac) > 0; ++transfer)
      bench.device->Finish(Pipe::kDac);
    EXPECT_EQ(bench.device->InFlight(Pipe::kDac), is_external);
  }
}

TEST(Starts, ThatTheModuleDoesNotHearFailAndLeaveNoStream) {
  const struct {
    int type;
    Side side;
    StatusWord status;
  } cases[] = {{16, Side::kAdc, 0x660000},
               {16, Side::kDac, 0x460000},
               {14, Side::kDac, 0x660000},
               {10, Side::kDac, 0x660000},
               {9, Side::kAdc, 0x660000}};
  for (const auto& [type, side, status] : cases) {
    const Bench bench(type, Identity(2, 1));
    if (type == 9) bench.driver->Start(Side::kDac);
    bench.Fail();
    EXPECT_EQ(bench.driver->Start(side), status) << type;
    ExpectFields(bench.driver->GetData(), {{10, 2, 0}, {1048, 4, 0}});
    EXPECT_EQ(bench.device->InFlight(Pipe::kAdc) + bench.device->InFlight(Pipe::kDac), 0u) << type;
  }
}

// A write past a ring faults or, with the ring shortened as here, leaves its mark.
TEST(RandomBytes, NeverCrashADriverOrReachPastItsRing) {
  std::mt19937_64 random(1);
  const auto noise = [&] {
    std::array<std::uint16_t, 256> words;
    for (std::uint16_t& word : words) word = static_cast<std::uint16_t>(random() >> (random() % 2 ? 48 : 62));
    return std::bit_cast<Block>(words);
  };
  for (int round = 0; round < test::MutantCount(6); ++round) {
    for (const Family& family : Families()) {
      SCOPED_TRACE(testing::Message() << family.name << ", round " << round);
      const bool high_speed = round % 2 == 0;
      Bench bench(family.type, {}, high_speed, [&](ScriptedDevice& device) {
        device.answer = [&](const Block& command) { return With({{0, 2, At(command, 0)}}, noise()); };
      });
      const auto memory = RingOf(bench, Side::kAdc);
      constexpr int kUsedWords = 70'001;
      ASSERT_EQ(bench.driver->BufferSize(Side::kAdc, kUsedWords), 0u);
      DriverModule module(bench.driver);
      for (int step = 0; step < 4; ++step) {
        module.GetInfo();
        bench.driver->ReadCalibration(bench.block);
        bench.driver->Start(Side::kDac);
        bench.driver->Start(Side::kAdc);
        for (std::uint64_t number = 0, count = 0; count < 400; ++count) {
          number += random() % 50 != 0 ? 1 : random() % 20 != 0 ? random() % 256 : random();
          const Block block = With({{504, 8, number}}, noise());
          bench.device->Feed(high_speed || random() % 9 == 0 ? std::vector(block.begin(), block.end())
                                                             : Packets(block, count));
        }
        if (bench.device->InFlight(Pipe::kDac) > 0) bench.device->Finish(Pipe::kDac);
        const qxadc::DeviceInfoBlock block = module.GetData();
        EXPECT_LT(static_cast<unsigned>(block.adc_position), unsigned{kUsedWords});
        EXPECT_LE(block.adc_channel_count, std::min<int>(block.adc_channels, qxadc::kMaxAdcChannels));
        EXPECT_LE(block.dac_channel_count, std::min<int>(block.dac_outputs, qxadc::kMaxDacOutputs));
        EXPECT_GT(+block.adc_rate_hz, 0);
      }
      EXPECT_EQ(std::ranges::count(memory.subspan(kUsedWords, 100'000), 0), 100'000);
    }
  }
}

}  // namespace
}  // namespace qelora::drivers::usb
