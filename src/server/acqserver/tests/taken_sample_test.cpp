#include "server/acqserver/devices/taken_sample.h"

#include <gtest/gtest.h>

namespace qelora::acqserver {
namespace {

/// At 50 kHz, with a ring of half a second.
qxadc::DeviceInfoBlock HasSampled(int words) {
  qxadc::DeviceInfoBlock block{};
  block.adc_running = 1;
  block.adc_channel_count = block.adc_sample_words = 1;
  block.adc_rate_hz = 50'000;
  block.adc_ring_words = 25'000;
  block.adc_words = words;
  block.adc_position = words % block.adc_ring_words;
  return block;
}

TEST(TakenSample, LeadsToLaterOnesAlsoWhereTheAdcHasGoneOnMeanwhile) {
  const TakenSample taken(HasSampled(515'000), 10'000, 100, 100.1);  // 5000 words had yet to be read.
  const struct {
    const char* what;
    double now_s;
    int sampled;
    std::optional<int> word;
  } cases[] = {{"looked at in time", 100.4, 530'000, 5'000},
               {"the host was held up, and has yet to bring most of a lap", 100.4, 516'000, 5'000},
               {"held up for 0.2 s", 100.6, 540'000, 5'000},
               {"held up, and its samples come late", 100.6, 530'000, 5'000},
               {"gone on for most of a lap", 100.8, 550'000, std::nullopt},
               {"begun anew", 100.4, 4'000, std::nullopt}};
  for (const auto& [what, now_s, sampled, word] : cases) {
    const std::optional<RingPlace> place = taken.PlaceAt(100.4, HasSampled(sampled), now_s);
    ASSERT_EQ(place.has_value(), word.has_value()) << what;
    if (!place) continue;
    EXPECT_EQ(place->word, word) << what;
    EXPECT_EQ(place->count, 530'000) << what;
  }
}

TEST(TakenSample, LeadsFarByThePaceOfTheAdcsClock) {
  const TakenSample taken(HasSampled(500'000), 0, 100, 100, 200e-6);
  const std::optional<RingPlace> place = taken.PlaceAt(200, HasSampled(5'499'000), 200);
  ASSERT_TRUE(place);
  EXPECT_EQ(place->count, 5'499'000);
  EXPECT_NEAR(taken.UptimeOf({.count = 5'499'000 + 50}, HasSampled(5'499'000)), 200.001, 1e-6);
}

TEST(TakenSample, LeadsNowhereOnceTheAdcsClockHasStrayed) {
  for (const double strayed_s : {-0.3, 0.3}) {
    const TakenSample taken(HasSampled(515'000), 10'000, 100, 100.1 + strayed_s);
    EXPECT_FALSE(taken.PlaceAt(100.4, HasSampled(530'000), 100.4)) << strayed_s;
  }
}

}  // namespace
}  // namespace qelora::acqserver
