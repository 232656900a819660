#pragma once

#include <gmock/gmock.h>

#include <cmath>

#include "support/client/client.h"
#include "support/rig.h"

namespace qelora::test {

/// The scenarios' tone, slow enough for every family.
inline constexpr double kToneHz = 50;

/// Ten periods of the tone, all of them later than this call.
inline std::vector<float> NextPeriods(Client& client, int channel) {
  return client.ReadNext(channel, static_cast<int>(std::lround(10 * client.Frequency(channel) / kToneHz)));
}

/// The channel has the tone at this level; at a wrong rate it would not repeat after a period.
inline void ExpectTone(Client& client, int channel, double peak_v = 1) {
  const std::vector<float> block = NextPeriods(client, channel);
  EXPECT_NEAR(Rms(block), 707.1 * peak_v, 0.5);
  const std::size_t period = block.size() / 10;
  float worst = 0;
  for (std::size_t n = period; n < block.size(); ++n) worst = std::max(worst, std::abs(block[n] - block[n - period]));
  EXPECT_LT(worst, 1);
}

}  // namespace qelora::test
