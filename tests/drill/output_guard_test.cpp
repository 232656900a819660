#include "output_guard.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "set_up.h"
#include "support/signals.h"

namespace qelora::drill {
namespace {

TEST(OutputGuard, PassesSettledDrivesAndFindsABurstOf20Ms) {
  // White noise of this rate has the band of the random test, up to 2 kHz.
  constexpr int kRateHz = 4000;
  constexpr int kFrames = 600 * kRateHz;
  constexpr int kSawFrames = 600;
  std::vector<float> saw(kFrames);
  for (int frame = 0; frame < kFrames; ++frame) {
    saw[frame] = static_cast<float>(frame % kSawFrames * std::numbers::sqrt3 / kSawFrames);
  }
  // Each with an RMS of 1, and how many times as loud its burst is.
  const struct {
    QString drive;
    std::vector<float> settled;
    float burst;
  } cases[] = {{kDacHolder, saw, 3},
               {"Regulator", std::vector<float>(kFrames, 1), 1.6F},
               {"randshake", test::GaussianNoise(kFrames), 3},
               {"sine", test::SineBlock(kFrames, 0.02, std::numbers::sqrt2), 1.6F}};
  std::vector<DrivenOutput> drives = DrivenOutputs();
  drives.push_back({"sine", {}, 1, std::numbers::sqrt2});
  ASSERT_EQ(std::size(cases), drives.size());
  for (const auto& [program, settled, burst] : cases) {
    const DrivenOutput& drive = *std::ranges::find(drives, program, &DrivenOutput::program);
    test::TracedSignal output{0, kRateHz, settled};
    for (float& volts : output.volts) volts *= static_cast<float>(drive.settled_v);
    OutputGuard guard(drive.settled_v, drive.crest_factor);
    guard.Judge(output);
    EXPECT_TRUE(guard.Findings().faults.isEmpty()) << program.toStdString() << ": " << guard.Findings().loudest;

    const auto first = output.volts.begin() + kFrames / 2 + kSawFrames / 2;
    std::for_each(first, first + kRateHz / 50, [=](float& volts) { volts *= burst; });
    guard.Judge(output);
    EXPECT_EQ(guard.Findings().faults.size(), 1) << program.toStdString() << ": " << guard.Findings().loudest;
  }
}

}  // namespace
}  // namespace qelora::drill
