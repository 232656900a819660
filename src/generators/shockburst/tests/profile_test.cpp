#include <gmock/gmock.h>

#include "generators/shockburst/burst_law.h"
#include "generators/shockburst/project_file.h"
#include "platform/files.h"
#include "support/home.h"

namespace qelora::shockburst {
namespace {

auto IsBand(float from_hz, float to_hz, float percent) {
  using testing::FloatNear;
  return testing::FieldsAre(FloatNear(from_hz, 0.01f), FloatNear(to_hz, 0.01f), FloatNear(percent, 0.05f));
}

BURSTPROFILE Derived(BURSTPROFILE profile) {
  DeriveDispersion(profile, "g");
  return profile;
}

TEST(BurstProfile, SpectrumPointsAndDensitiesBecomeBandsAndAnAmplitude) {
  BURSTPROFILE profile = Derived({.mode = Mode::kSrs, .srs = {{0, 7}, {100, 50}, {400, 100}}});
  EXPECT_THAT(profile.dispersion, testing::ElementsAre(IsBand(50, 200, 51.7f), IsBand(200, 800, 48.3f)));
  EXPECT_NEAR(profile.amplitude, 43.48, 0.005);
  const BURSTPROFILE unordered = Derived({.mode = Mode::kSrs, .srs = {{400, 100}, {100, 50}}});
  EXPECT_EQ(std::tie(unordered.dispersion, unordered.amplitude), std::tie(profile.dispersion, profile.amplitude));
  EXPECT_THAT(Derived({.mode = Mode::kSrs, .srs = {{100, 50}}}).dispersion, testing::ElementsAre(IsBand(50, 200, 100)));

  profile = Derived({.mode = Mode::kDensity, .density = {{20, 2000, 0.01f}, {3000, 10, 0.09f}}});
  EXPECT_THAT(profile.dispersion, testing::ElementsAre(IsBand(20, 2000, 25), IsBand(3000, 3000, 75)));
  EXPECT_NEAR(profile.amplitude, 15.65, 0.005);

  for (const Mode mode : {Mode::kSrs, Mode::kDensity}) {
    const BURSTPROFILE weightless{mode, {{1, 2, 3}}, {{20, 2000, 0}}, {{100, 0}}};
    EXPECT_EQ(Derived(weightless), weightless);
  }
}

TEST(BurstProfile, TheTargetSpectrumIsStraightOnLogarithmicAxesAndLevelAfterItsLastPoint) {
  const std::vector<SRSPOINT> points{{100, 10}, {400, 40}};
  for (const auto& [hz, level] : {std::pair(99.f, 0.001f), {100, 10}, {200, 20}, {400, 40}, {5000, 40}}) {
    EXPECT_FLOAT_EQ(SrsTarget(points, hz), level) << hz;
  }
}

TEST(BurstProfile, AStartNeedsAPeriodAVoltageAndATableThatMeetsThePassBand) {
  EXPECT_TRUE(CanRun({}, 25'000));
  for (BURSTPROFILE profile : {BURSTPROFILE{.period_ms = 0},
                               {.noise_mv = 0},
                               {.dispersion = {{20, 2000, 0}}},
                               {.dispersion = {{20, 200, 100}}, .low_hz = 300}}) {
    LimitProfile(profile);
    EXPECT_FALSE(CanRun(profile, 25'000));
  }
}

TEST(BurstProfile, OnlyTheGivenBandsAndPointsWithinThePassBandMustSuitTheShaker) {
  const shaker::SHAKERINFO shaker{.min_frequency_hz = 50, .max_frequency_hz = 500};
  const struct {
    BURSTPROFILE profile;
    bool suits;
  } cases[] = {{{}, true},
               {{.low_hz = 50, .high_hz = 500}, true},
               {{.low_hz = 40, .high_hz = 500}, false},
               {{.dispersion = {{50, 500, 100}, {500, 900, 0}}}, true},
               {{.dispersion = {{50, 501, 100}}}, false},
               {{.dispersion = {{20, 2000, 100}}, .low_hz = 50, .high_hz = 500}, true},
               {{.mode = Mode::kDensity, .density = {{50, 200, 0.01f}, {200, 600, 0.01f}}}, false},
               {{.mode = Mode::kSrs, .srs = {{50, 10}, {500, 10}}}, true},
               {{.mode = Mode::kSrs, .srs = {{40, 10}, {500, 10}}}, false},
               {{.mode = Mode::kSrs, .srs = {{40, 10}, {500, 10}}, .low_hz = 50}, true}};
  for (const auto& [profile, suits] : cases) {
    EXPECT_EQ(!CheckFrequencies(Derived(profile), shaker), suits) << &profile - &cases[0].profile;
  }
}

TEST(BurstProject, HoldsOnlyTheValidRowsOfItsModesTable) {
  const QString path = test::ScratchPath("a.qbz");
  BURSTPROFILE profile{Mode::kSrs, {{1, 2, 3}}, {}, {{100, 50}, {-1, 2}, {400, 100}}, 100, 5, 20, 500, 3, 15,
                       900,        7,           42};
  ASSERT_TRUE(WriteProject(path, {profile}));
  EXPECT_EQ(platform::ReadTextLines(path)->join('|').toStdString(),
            "shockburst profile version 3|[PROFILE START]|100.000000\t500.000000\t5.000000\t20.000000|"
            "3.000000\t15.000000\t900.000000\t7|42|1|40.000000\t20.000000|[PROFILE STOP]|"
            "[SRS START]|100.000000\t50.000000|400.000000\t100.000000|[SRS STOP]");
  const BURSTPROFILE read = std::get<Project>(ReadProject(path, {.density = {{4, 5, 6}}})).profile;
  profile.dispersion.clear();
  profile.srs = {{100, 50}, {400, 100}};
  EXPECT_EQ(read, profile);

  test::WriteFile(path, "[PROFILE START]\n9000 9000 1 1\n5 1 99999 200000\n[DENSITY START]\n" +
                            QByteArray("1 2 3\n").repeated(25) + "[DENSITY STOP]");
  profile = std::get<Project>(ReadProject(path)).profile;
  LimitProfile(profile);
  EXPECT_EQ(profile.density.size(), 20);
  EXPECT_THAT((std::array{profile.duration_ms, profile.period_ms, profile.high_hz, float(profile.count)}),
              testing::ElementsAre(4000, 4000, 12'500, 99'999));
}

}  // namespace
}  // namespace qelora::shockburst
