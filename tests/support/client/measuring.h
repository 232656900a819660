#pragma once

#include <gmock/gmock.h>

#include <cmath>
#include <functional>

#include "support/client/client.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/signals.h"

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

/// A loop from output 0 to channel 0 must agree with the echo sample for sample, which it does only if both rings start
/// on one tick. `meanwhile` is called when the DAC runs, before the sine is queued. On a busy machine the server may be
/// held up for longer than a module's ring lasts, and restart it: what that has cost is played again. Needs `RUNS
/// client_peer`.
inline void ExpectSineComesBack(
    Client& client, double dac_rate_hz, const std::function<void()>& meanwhile = [] {}) {
  constexpr double kSeconds = 0.4;
  const QString sine =
      WriteSamples("sine", SineBlock(std::lround(kSeconds * dac_rate_hz), kToneHz / dac_rate_hz, 1000));
  Process writer("client_peer");
  writer.WriteLine("dac 0");
  ASSERT_EQ(writer.ReadLine(), "0");
  const int echo = client.WaitForChannel("Генератор 1");
  client.WaitSeconds(0, 0.1);
  meanwhile();
  const int size = static_cast<int>(std::lround((kSeconds - 0.1) * client.Frequency(0)));
  std::optional<std::vector<float>> played;
  std::optional<std::vector<float>> heard;
  ASSERT_TRUE(WaitFor([&] {
    const double origin_s = client.OriginTime(echo);
    writer.WriteLine("queue 0 " + sine + " 0.4");
    const double start_s = writer.ReadLine().toDouble();
    if (!(start_s > 0)) return false;
    played = client.TryReadAt(echo, start_s + kSeconds - 0.05, size);
    heard = client.TryReadAt(0, start_s + kSeconds - 0.05, size);
    return played && heard && client.OriginTime(echo) == origin_s;
  }));
  EXPECT_NEAR(Rms(*heard), 707.1, 0.5);
  EXPECT_THAT(*heard, testing::Pointwise(testing::FloatNear(0.5), *played));
}

}  // namespace qelora::test
