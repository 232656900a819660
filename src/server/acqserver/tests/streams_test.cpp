#include <gmock/gmock.h>

#include <numeric>

#include "server/acqserver/devices/echo_resampler.h"
#include "server/acqserver/devices/frame_reader.h"
#include "server/acqserver/devices/stream.h"
#include "server/acqserver/devices/time_code_tracker.h"

namespace qelora::acqserver {
namespace {

using testing::ElementsAre;

TEST(FrameReader, JoinsAFrameThatRunsOverTheEndOfTheRing) {
  std::vector<std::int32_t> ring(8);
  std::iota(ring.begin(), ring.end(), 0);
  FrameReader<std::int32_t> reader(ring, 3, 12, 1);  // The module is at sample 6, the reader at 3.
  EXPECT_EQ(reader.Unread(8), 6u);

  std::vector<std::vector<std::int32_t>> pieces;
  reader.Read(2, [&](auto piece) { pieces.emplace_back(piece.begin(), piece.end()); });
  EXPECT_THAT(pieces, ElementsAre(ElementsAre(3, 4, 5), ElementsAre(6, 7, 0)));
  EXPECT_EQ(reader.Unread(8), 0u);
}

TEST(AdcStream, ReadsAllThatAModuleHasSampledBeforeItsFirstLook) {
  std::vector<std::int16_t> ring(1000);
  constexpr int kSampled = 800;
  Module module;
  module.ring = std::shared_ptr<std::int16_t>(std::shared_ptr<void>(), ring.data());
  module.ring_words = static_cast<int>(ring.size());
  module.info.adc_bits = 16;
  module.info.adc_rate_hz = 1000;
  module.info.adc_words = module.info.adc_position = kSampled;

  const auto state = SharedState::Open();
  const auto mapping =
      platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {}, platform::NamedMapping::Room::kOnRequest);
  for (const auto& [first, count] : {std::pair(0, kSampled - 2), std::pair(kSampled + 200, 0)}) {
    ChanEntryS entry{};
    PhysChanS descriptor{};
    ChannelRings rings(*mapping, first != 0 ? 1 : 2);
    rings.Attach(entry, descriptor);
    const auto stream = MakeAdcStream(module, {&rings}, {.word = 0, .count = first}, *state, false);
    stream->Advance(module.info);
    EXPECT_EQ(rings.Count(), count) << (first != 0 ? "joined a moment ahead" : "slow to answer");
  }
}

TEST(EchoResampler, GivesTheSameSamplesHoweverInputAndRoomAreCut) {
  const struct {
    int factor;
    double ratio;
    std::vector<float> expected;
  } cases[] = {{1, 0, {0, 10, 20, 30, 40, 50, 60}},
               {3, 0, {0, 30, 60}},
               {-2, 0, {0, 0, 10, 10, 20, 20, 30, 30, 40, 40, 50, 50, 60, 60}},
               {0, 1.5, {0, 15, 30, 45, 60}},
               {0, 0.75, {0, 7.5, 15, 22.5, 30, 37.5, 45, 52.5, 60}}};
  const std::vector<float> ramp = {0, 10, 20, 30, 40, 50, 60};
  for (const auto& [factor, ratio, expected] : cases) {
    for (const std::size_t cut : {1, 2, 7}) {
      EchoResampler resampler(factor, ratio);
      std::vector<float> outputs;
      std::array<float, 2> room;
      for (std::size_t first = 0; first < ramp.size(); first += cut) {
        resampler.Push(std::span(ramp).subspan(first, std::min(cut, ramp.size() - first)));
        for (auto piece = resampler.Pull(room); !piece.empty(); piece = resampler.Pull(room)) {
          outputs.insert(outputs.end(), piece.begin(), piece.end());
        }
      }
      EXPECT_EQ(outputs, expected) << factor << ' ' << ratio << ' ' << cut;
    }
  }
}

TEST(TimeCodeTracker, FindsAPacketThatIsCutAndPassesOverADamagedOne) {
  std::vector<std::int32_t> words(200, 0x100);
  const auto put = [&](std::size_t at, std::int32_t time_s) {
    formats::EncodeTimeCodePacket({.time_s = time_s}, std::span(words).subspan(at).first<20>());
  };
  put(10, 1000);
  words[15] ^= 1;
  put(90, 1001);
  put(150, 1002);
  words[150] &= ~formats::kTimeCodeStartBit;

  TimeCodeTracker tracker;
  EXPECT_FALSE(tracker.Feed(std::span(words).first(97)));
  const auto mark = tracker.Feed(std::span(words).subspan(97));
  ASSERT_TRUE(mark);
  EXPECT_EQ(mark->word, 90);
  EXPECT_EQ(mark->time_s, 1001);
}

}  // namespace
}  // namespace qelora::acqserver
