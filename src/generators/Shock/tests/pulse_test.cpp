#include "generators/Shock/pulse.h"

#include <gmock/gmock.h>

#include <numbers>

#include "dsp/statistics.h"
#include "generators/Shock/project_file.h"
#include "generators/Shock/shock_law.h"
#include "platform/files.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"

namespace qelora::shock {
namespace {

/// Builds every pulse from its corners, and prints its largest difference from the next window of the file.
constexpr char kPulsesByNumpy[] = R"(
import sys, itertools, numpy as np
ours = np.fromfile(sys.argv[1], np.float32)
levels = {0: (.0286, .0485, .00219, .00115), 1: (.02258, .0382, .00172, .00091), 2: (.04473, .0762, .00337, .00175),
          3: (.02258, .0382, .00172, .00091), 4: (.027, .0476, .0019, .001)}
corners = {1: ([0, .5, 1], [0, 1, 0]), 2: ([0, 1], [1, 1]), 3: ([0, 4 / 6, 1], [0, 1, 0]),
           4: ([0, 1 / 6, 4 / 6, 1], [0, 1, 1, 0])}
for kind, seismic, down, compensated in itertools.product(range(5), (0, 1), (0, 1), (0, 1)):
    x = np.zeros(6000 if compensated else 1500)
    start, end = len(x) // 2 - 75, len(x) // 2 + 75
    def soften(at, half): x[at - half:at + half + 1] = np.linspace(x[at - half], x[at + half], 2 * half + 1)
    if compensated:
        outer, inner = np.array(levels[kind][2 * seismic:2 * seismic + 2])
        if kind == 4: outer, inner = np.array([outer, inner]) * .75 / (.551 if seismic else .6344)
        before = -1 if seismic else 1
        x[750:1500], x[1500:start], x[end + 1:4501], x[4501:5250] = before * outer, -before * inner, -inner, outer
        for at in 750, 1500, 4501, 5250: soften(at, 5)
    t = np.arange(75 if seismic else 150) / (75 if seismic else 150)
    lobe = np.interp(t, *corners[kind]) if kind else np.sin(np.pi * t)
    x[start:end] = np.concatenate([lobe, -lobe]) if seismic else lobe
    soften(start + 1, 1)
    soften(end, 1)
    print(abs(ours[:len(x)] - x * (-50 if down else 50)).max())
    ours = ours[len(x):]
print(len(ours)))";

TEST(ShockPulse, EveryTypeAndFormIsAsNumpyBuildsIt) {
  std::vector<float> windows;
  for (int form = 0; form < 40; ++form) {
    const std::vector<float> pulse = BuildShockPulse(
        {PulseType{form / 8}, 50, 6, 1, 2, Direction{form / 2 % 2}, form % 2 != 0, form / 4 % 2 != 0}, 25'000);
    windows.insert(windows.end(), pulse.begin(), pulse.end());
  }
  const std::vector<double> errors = test::PythonNumbers(kPulsesByNumpy, {test::WriteSamples("pulses", windows)});
  EXPECT_THAT(errors, testing::AllOf(testing::SizeIs(41), testing::Each(testing::Lt(1e-4))));
}

TEST(ShockPulse, CompensationBringsATableToRestAfterEveryPulse) {
  for (const bool seismic : {false, true}) {
    for (const auto& [type, rise_ms, fall_ms] : {std::tuple(PulseType::kHalfSine, 0.0f, 0.0f),
                                                 {PulseType::kTriangle, 0, 0},
                                                 {PulseType::kRectangle, 0, 0},
                                                 {PulseType::kSawTooth, 0, 2},
                                                 {PulseType::kTrapezoid, 0, 0},
                                                 {PulseType::kTrapezoid, 1, 2},
                                                 {PulseType::kTrapezoid, 5, 5}}) {
      const std::vector<float> pulse =
          BuildShockPulse({type, 10, 30, rise_ms, fall_ms, Direction::kUp, true, seismic}, 25'000);
      double velocity_mm_s = 0;
      double displacement_mm = 0;
      for (const float acceleration : pulse) {
        velocity_mm_s += acceleration * 9810 / 25'000;
        displacement_mm += velocity_mm_s / 25'000;
      }
      SCOPED_TRACE(testing::Message() << static_cast<int>(type) << ' ' << rise_ms << ' ' << seismic);
      EXPECT_NEAR(velocity_mm_s, 0, 5);
      EXPECT_NEAR(seismic ? displacement_mm : 0, 0, 1.5);
    }
  }
}

TEST(ShockPulse, TheMeasuredMotionHoldsUnderHumOfAnyPhase) {
  constexpr double kRateHz = 25'000;
  const SHOCKPROFILE profile{.duration_ms = 2, .compensation = false, .shocks_per_minute = 80};
  const auto [before_s, after_s] = SpanOfMotion(profile);
  for (int degrees = 0; degrees < 360; degrees += 15) {
    std::vector<float> record(std::llround((before_s + after_s) * kRateHz));
    for (std::size_t i = 0; i < record.size(); ++i) {
      const double hum = 2 * std::numbers::pi * (50 * static_cast<double>(i) / kRateHz + degrees / 360.0);
      record[i] = static_cast<float>(0.3 + 0.2 * std::sin(hum));
    }
    // 1 g for 2 ms pushes the table, and its suspension stops it within 40 ms: after 0.41 mm.
    const auto pulse = record.begin() + std::llround((before_s + 0.01) * kRateHz);
    for (int i = 0; i < 50; ++i) pulse[i] += 1;
    for (int i = 50; i < 1050; ++i) pulse[i] -= 0.05f;
    const shaker::PeakMotion motion = MeasureMotion(record, profile, kRateHz, "g");
    EXPECT_NEAR(motion.displacement_mm, 0.41, 0.05) << degrees;
    EXPECT_NEAR(motion.velocity_mm_s, 19.6, 7) << degrees;
  }
}

TEST(ShockPulse, ItsWindowIsOfSinglePrecisionAndTheFallWinsOverTheRise) {
  EXPECT_EQ(BuildShockPulse({.duration_ms = 10}, 25'000).size(), 9999);
  EXPECT_EQ(BuildShockPulse({.duration_ms = 11, .compensation = false}, 25'000).size(), 2749);
  const std::vector<float> falling =
      BuildShockPulse({.type = PulseType::kSawTooth, .duration_ms = 6, .fall_ms = 6, .compensation = false}, 25'000);
  EXPECT_THAT((std::array{falling[674], falling[675], falling[750]}), testing::ElementsAre(0, 1, 0.5));
  const ToleranceBand band = BuildToleranceBand(std::array{-50.0f}, 50);
  EXPECT_THAT((std::array{band.lower[0], band.upper[0]}), testing::ElementsAre(-57.5, -42.5));
}

TEST(ShockProject, IsWrittenLineByLineAndReadBack) {
  const QString path = test::ScratchPath("a.shk");
  ASSERT_TRUE(WriteProject(path, {{}, 77, {{77, 3}, {78, 0}}}));
  EXPECT_EQ(platform::ReadTextLines(path)->join('|').toStdString(),
            "Shock profile version 2|[PROFILE START]|1.000000 10.000000 0.000000 0.000000|10 60 1 0|0 0|77|"
            "40.000000 40.000000|1 1.000000|[PROFILE STOP]|[CHANNEL START]|77 3|78 0|[CHANNEL STOP]");
  Project other{{PulseType::kTrapezoid, 30, 8, 1, 2, Direction::kDown, false, true, 7, 9, false, 2, 55, 21}, 5};
  ASSERT_TRUE(WriteProject(path, other));
  other.channels = {{5, 3}};
  EXPECT_EQ(std::get<Project>(ReadProject(path)), other);
}

TEST(ShockProfile, PreliminaryShocksHaveATenthOfTheAmplitudeOrOneUnitButAreNeverStrongerThanTheMainOnes) {
  for (const auto& [amplitude, least, most] : {std::tuple(0.3f, 0.3f, 0.3f), {5, 1, 1}, {50, 1, 5}}) {
    for (const auto& [wanted, allowed] : {std::pair(0.01f, least), {100, most}}) {
      SHOCKPROFILE profile{.amplitude = amplitude, .preliminary_amplitude = wanted};
      LimitProfile(profile);
      EXPECT_EQ(profile.preliminary_amplitude, allowed) << amplitude;
    }
  }
}

TEST(ShockProject, WildValuesComeIntoTheEditorsRangesAndWhatIsNoValueChangesNothing) {
  const QString path =
      test::WriteFile(test::ScratchPath("wild.shk"),
                      "[PROFILE START]\n500 90 20 25\n1000000 500 1 x\n7 2\n1\n-3 nan\n5 70\n[PROFILE STOP]");
  SHOCKPROFILE profile = std::get<Project>(ReadProject(path, {.type = PulseType::kTriangle, .seismic = true})).profile;
  LimitProfile(profile);
  EXPECT_EQ(profile, (SHOCKPROFILE{PulseType::kTriangle, 500, 30, 5, 25, Direction::kUp, true, true, 50, 99'999, true,
                                   50, 0, 40}));
  EXPECT_FALSE(CanRun(profile, 25'000)) << "no measuring voltage";
  EXPECT_FALSE(CanRun({.shocks_per_minute = 0}, 25'000));
  EXPECT_TRUE(CanRun({.duration_ms = 0.1f}, 25'000));
  EXPECT_FALSE(CanRun({.duration_ms = 0.1f, .seismic = true}, 25'000)) << "no lobe of one sample";
}

}  // namespace
}  // namespace qelora::shock
