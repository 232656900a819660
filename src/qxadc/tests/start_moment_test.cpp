#include "qxadc/start_moment.h"

#include <gtest/gtest.h>

namespace qelora::qxadc {
namespace {

TEST(StartMoment, TellsForHowLongAModuleHasSampledAlsoWhenItHasGoneRoundItsRing) {
  DeviceInfoBlock block{};
  block.adc_channel_count = 16;
  block.adc_sample_words = 2;
  block.adc_rate_hz = 50'000;
  block.adc_ring_words = 800'000;  // Half a second.
  block.adc_words = 1'200'000;
  block.adc_position = 400'000;
  EXPECT_EQ(SampledSinceStart(block).count(), 0) << "it has stopped";
  block.adc_running = 1;
  EXPECT_DOUBLE_EQ(SampledSinceStart(block).count(), 0.75);
}

}  // namespace
}  // namespace qelora::qxadc
