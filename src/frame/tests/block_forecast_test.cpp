#include "frame/block_forecast.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace qelora::frame {
namespace {

using Milliseconds = std::chrono::milliseconds;

/// A signal that the server takes over in pieces, and that stands still for a while. All times are in ms.
struct Signal {
  int speed;  ///< Times the clock's.
  int piece;
  int pause_from;
  int pause;

  int ReachedAt(int clock) const {
    int time = clock * speed;
    if (time >= pause_from && time < pause_from + pause) time = pause_from;
    return time / piece * piece;
  }
};

TEST(BlockForecast, SparesMostLooksAndDelaysNoBlock) {
  constexpr int kBlocks = 100;
  const struct {
    int step;
    int piece;
    double most_looks;  ///< For each block. Polls every 20 ms would be a twentieth of the step.
    int speed = 1;
  } cases[] = {{100, 10, 2.3}, {100, 100, 2.3}, {200, 10, 2.5},    {1000, 10, 7.5},
               {50, 10, 2.3},  {4, 10, 0.3},    {100, 10, 0.5, 10}};
  for (const auto& [step, piece, most_looks, speed] : cases) {
    for (const int pause : {0, 25, 330}) {
      for (int begin = 0; begin < 100; begin += 7) {
        const Signal signal{speed, piece, 50 * step - 35, pause};
        BlockForecast forecast;
        int looks = 0;
        int latest = 0;
        int end = step;
        for (int now = begin; end <= kBlocks * step;) {
          if (signal.ReachedAt(now) >= end) {
            int came = now;
            while (signal.ReachedAt(came - 1) >= end) --came;
            if (came > begin) latest = std::max(latest, now - came);
            end += step;
            continue;
          }
          const BlockForecast::Clock::time_point start(std::chrono::hours(1));
          const auto earliest = forecast.NoteMissing(end / 1000.0, start + Milliseconds(now)) - start;
          const auto wake =
              std::clamp<BlockForecast::Clock::duration>(earliest, Milliseconds(now + 20), Milliseconds(now + 200));
          now = static_cast<int>(std::chrono::ceil<Milliseconds>(wake).count());
          ++looks;
        }
        EXPECT_LE(latest, 30) << step << " in pieces of " << piece << ", pause " << pause << ", from " << begin
                              << ", speed " << speed;
        EXPECT_LE(looks, most_looks * kBlocks + pause / 20 + step / 10);
      }
    }
  }
}

}  // namespace
}  // namespace qelora::frame
