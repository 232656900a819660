#include "server/dataport/dac_frames.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "server/shared/sample_time.h"

namespace qelora::dataport {
namespace {

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

/// A 1000 Hz output, one mV to the count, whose buffer began at 100 s and is at its start again at 110 s.
struct Output {
  explicit Output(int bits, int type = 15) : buffer(10'000 * bits / 16) {
    module.dac_rate_hz = 1000;
    module.counter_frequency_hz = 1000;
    module.dac_sample_words = bits / 16;
    module.dac_channel_count = 1;
    module.dac_channel_mask = 1;
    std::ranges::fill(module.attenuation, 1.0);
    place.type = type;
    place.echo = {.started_s = 100, .now_s = 110, .millivolts_per_count = 1, .full_scale_counts = std::exp2(bits - 1)};
  }

  bool Write(double start_s, const std::vector<float>& millivolts, bool undo_attenuation = false) {
    return WriteDacFrames(buffer, module, place, start_s + millivolts.size() / 1000.0, millivolts, undo_attenuation,
                          probe);
  }

  template <typename Count>
  std::vector<Count> Counts(int first, int count) const {
    std::vector<Count> counts(count);
    std::memcpy(counts.data(), reinterpret_cast<const Count*>(buffer.data()) + first, count * sizeof(Count));
    return counts;
  }

  std::vector<std::int16_t> buffer;
  qxadc::DeviceInfoBlock module{};
  DacOutput place{};
  ModuleProbe probe = [this] { return module; };
};

TEST(DacFrames, ClipsAtFullScaleAndWritesNanAsZero) {
  const std::vector<float> millivolts = {1.5f, -1.5f, 1e20f, -1e20f, kNan};
  Output short_output(16);
  ASSERT_TRUE(short_output.Write(111, millivolts));
  EXPECT_EQ(short_output.Counts<std::int16_t>(1000, 5), (std::vector<std::int16_t>{2, -2, 32767, -32767, 0}));

  Output offset_binary(16, 5);
  ASSERT_TRUE(offset_binary.Write(111, millivolts));
  EXPECT_EQ(offset_binary.Counts<std::uint16_t>(1000, 5),
            (std::vector<std::uint16_t>{0x8002, 0x7FFE, 0xFFFF, 1, 0x8000}));

  Output long_output(32);
  ASSERT_TRUE(long_output.Write(111, millivolts));
  EXPECT_EQ(long_output.Counts<std::int32_t>(1000, 5), (std::vector{1, -1, 2147483647, -2147483647, 0}));
}

TEST(DacFrames, UndoesTheAttenuatorOnlyOnRequestAndNeverAClosedOne) {
  const struct {
    int bits;
    double attenuation;
    bool undo;
    std::int16_t count;
  } cases[] = {{16, 0.25, false, 100}, {32, 0.25, false, 100}, {32, 0, false, 100},
               {16, 0.25, true, 400},  {32, 0.25, true, 400},  {16, 0, true, 0}};
  for (const auto& [bits, attenuation, undo, count] : cases) {
    Output output(bits);
    output.module.attenuation[0] = attenuation;
    ASSERT_TRUE(output.Write(111, {100}, undo));
    EXPECT_EQ(output.buffer[1000 * bits / 16], count) << bits << " bits, factor " << attenuation;
  }
}

TEST(DacFrames, RefusesBlocksThatAreLateOrEarly) {
  const struct {
    int bits;
    double lead_s;
    bool accepted;
  } cases[] = {{16, -9, false},   {16, 0.039, false}, {16, 0.041, true}, {32, 0.179, false},
               {32, 0.181, true}, {16, 5, true},      {16, 5.01, false}, {16, 11, false}};
  for (const auto& [bits, lead_s, accepted] : cases) {
    Output output(bits);
    EXPECT_EQ(output.Write(110 + lead_s, std::vector(100, 7.0f)), accepted) << bits << " bits, " << lead_s << " s";
    EXPECT_EQ(std::ranges::count(output.buffer, 7), accepted ? 100 : 0);
  }
}

TEST(DacFrames, LeavesSilenceWhenTheModuleOvertakesAWriterThatIsHeldUp) {
  constexpr int kLooks = 3;  // Before, amid and after a block of 200 frames.
  const struct {
    int frames_played;
    int restarts;
    bool accepted;
  } cases[] = {{999, 0, true}, {1000, 0, false}, {9999, 0, false}, {10'001, 0, false}, {0, 1, false}};
  for (const auto& hold_up : cases) {
    for (int late_look = 0; late_look < kLooks; ++late_look) {
      Output output(16, 5);
      const auto silence = std::numeric_limits<std::int16_t>::min();
      std::ranges::fill(output.buffer, silence);
      output.probe = [&, look = 0]() mutable {
        qxadc::DeviceInfoBlock now = output.module;
        if (look++ < late_look) return now;
        now.dac_position = hold_up.frames_played % 10'000;
        now.current_counter = hold_up.frames_played;
        now.change_counter = hold_up.restarts;
        return now;
      };
      SCOPED_TRACE(testing::Message() << hold_up.frames_played << " frames, look " << late_look);
      EXPECT_EQ(output.Write(111, std::vector(200, 7.0f)), hold_up.accepted);
      EXPECT_EQ(std::ranges::count(output.buffer, silence), hold_up.accepted ? 9800 : 10'000);
    }
  }
}

TEST(DacFrames, KeepsItsPlaceInFramesThatStraddleTheBuffersEnd) {
  Output output(16);
  output.module.dac_channel_mask = 0b1101;
  output.module.dac_channel_count = 3;
  output.place.number = 2;
  output.place.echo->now_s = 103;
  output.module.dac_position = 9000;
  ASSERT_TRUE(output.Write(103.332, {1, 2, 3}));
  EXPECT_EQ(output.Counts<std::int16_t>(9996, 4), (std::vector<std::int16_t>{0, 1, 0, 0}));
  EXPECT_EQ(output.Counts<std::int16_t>(0, 5), (std::vector<std::int16_t>{2, 0, 0, 3, 0}));
}

TEST(DacFrames, CutsABlockWhoseEndWouldBePlayedALapEarlyToHalfTheBuffer) {
  for (const int bits : {16, 32}) {
    for (const auto& [size, written] : {std::pair{9000, 9000}, {9001, 5000}, {10'001, 5000}}) {
      Output output(bits);
      ASSERT_TRUE(output.Write(111, std::vector(size, 7.0f)));
      EXPECT_EQ(std::ranges::count(output.buffer, 7), written) << bits << " bits, " << size;
    }
  }
}

TEST(DacFrames, BlocksThatJoinInTheClientsTimeJoinInTheBuffer) {
  constexpr double kRateHz = 12e6 / 21;
  constexpr auto kClientRateHz = static_cast<float>(kRateHz);
  constexpr int kBlock = 1000, kBufferFrames = 1 << 20;
  // Here the module's own rate counts half a frame more than the client's.
  const auto parting = std::llround(0.5 / (kRateHz / kClientRateHz - 1));
  const std::int64_t now = parting - kBufferFrames / 4;
  Output output(16);
  output.buffer.assign(kBufferFrames, 0);
  output.module.dac_rate_hz = kRateHz;
  output.module.dac_position = static_cast<std::int32_t>(now % kBufferFrames);
  output.place.echo->started_s = 0;
  output.place.echo->now_s = server::TimeOfSample(now, kClientRateHz);
  const std::vector<float> drive(kBlock, 7);
  for (const int block : {-1, 0, 1}) {
    const double end_s = server::TimeOfSample(parting + block * kBlock + kBlock / 2, kClientRateHz);
    ASSERT_TRUE(WriteDacFrames(output.buffer, output.module, output.place, end_s, drive, false, output.probe));
  }
  const auto first = std::ranges::find(output.buffer, 7);
  EXPECT_EQ(std::ranges::find_if(first, output.buffer.end(), [](int count) { return count != 7; }) - first, 3 * kBlock);
}

}  // namespace
}  // namespace qelora::dataport
