#include <gmock/gmock.h>

#include "generators/common/control/templates.h"
#include "generators/randshake/project_file.h"
#include "generators/randshake/tests/random_stand.h"
#include "support/home.h"

namespace qelora::randshake {
namespace {

Project ProjectOf(const QByteArray& text, const Project& present = {}) {
  return std::get<Project>(ReadProject(test::WriteFile(test::ScratchPath("test.rsx"), text), present));
}

TEST(Target, FollowsTheBreakpointsOnEitherScale) {
  const Target flat(FlatProfile({}), 25'000);
  EXPECT_NEAR(flat.preview.rms_g, 4.450, 0.0005);
  EXPECT_THAT((std::array{flat.first_line, flat.last_line}), testing::ElementsAre(4, 327));
  EXPECT_EQ(flat.curves.density[3] + flat.curves.density[328] + flat.curves.upper[328], 0);

  // Lines are 8 Hz apart. The slope is 6 dB an octave.
  RandomProfile profile{.is_logarithmic = true, .points = {{16, 0.01}, {64, 0.16, 10, -10}, {128, 0.16, 3, -20}}};
  const Target sloped(profile, 32'768);
  EXPECT_NEAR(sloped.curves.density[4], 0.04, 1e-7);
  EXPECT_NEAR(sloped.curves.upper[8], 1.6, 1e-6) << "a breakpoint belongs to the segment on its left";
  EXPECT_NEAR(sloped.curves.lower[9], 0.0016, 1e-8);
  EXPECT_NEAR(sloped.preview.rms_g, std::sqrt((0.16 * 64 - 0.01 * 16) / 3 + 0.16 * 64), 0.002);
  profile.is_logarithmic = false;
  EXPECT_NEAR(Target(profile, 32'768).curves.density[4], 0.06, 1e-7);
}

TEST(Target, AStartRefusesWhatCannotBeControlled) {
  const std::pair<RandomProfile, const char*> cases[] = {
      {{.points = {{20, 1}, {20.05, 1}}}, "минимум две строки"},
      {{.points = {{20, 1}, {200, 1}, {200, 2}}}, "возрастать"},
      {{.is_logarithmic = true, .points = {{20, 0}, {200, 1}}}, "больше 0"},
      {{.points = {{20, -1}, {200, 1}}}, "отрицательной"},
      {{.points = {{20, 0}, {200, 0}}}, "интегральный уровень"},
      {{.points = {{20, 1}, {26, 1}}}, "двух частотных полос"},
      {{.points = {{2, 1}, {200, 1}}}, "минимальной частоте"},
      {{.points = {{20, 1}, {200, 1}}, .tones = {{100, 6000, 1, 1}}}, "максимальной частоте"},
      {{.points = {{20, 100}, {200, 100}}}, "виброускорению 100.0"},
      {{.points = {{5, 0.2}, {200, 0.2}}}, "виброперемещению 12.5"},
      {{.points = {{20, 0.01}, {200, 0.01}}, .tones = {{100, 6, 5, 1}}}, "виброперемещению 12.5"},
      {{.points = {{5, 0.1}, {200, 0.1}}}, "accepted"},
      {{.points = {{20, 0}, {200, 1}}}, "accepted"}};
  for (const auto& [profile, reason] : cases) {
    EXPECT_THAT(CheckForStart(profile, test::ShippedShaker(), 25'000).value_or("accepted").toStdString(),
                testing::HasSubstr(reason));
  }
}

TEST(RandomProject, IsWrittenLineByLineAndFullTablesComeBack) {
  Project project{.profile = {true, 4096, {{20, 0.01, 3, -3}}, {{100, 400, 1.5, 2}}, {{30.5, 25, false}}, 17},
                  .channels = {{99290880, 3}},
                  .strategy = 2};
  const QString path = test::ScratchPath("written.rsx");
  ASSERT_TRUE(WriteProject(path, project));
  EXPECT_EQ(test::ReadFile(path).replace("\r\n", "|").toStdString(),
            "randshake profile version 3|[PROFILE START]|LOG|4096|20.000000\t1.000000e-002\t3.000000\t-3.000000|"
            "[PROFILE STOP]|[SINUSES START]|100.000000\t400.000000\t1.500000\t2.000000|[SINUSES STOP]|"
            "[CHANNEL START]|99290880\t3|[CHANNEL STOP]|[CONTROL START]|2|[CONTROL STOP]|"
            "[SCHEDULE START]|30.500000\t25.000000\t0|[SCHEDULE STOP]|"
            "[MAINWND START]|17|0.010000\t1000.000000|[MAINWND STOP]|");

  RandomProfile& profile = project.profile;
  profile.points.resize(kMostRows + 1, {50, 2.5e-9});
  profile.tones.resize(kMostRows + 1, {50, 60, 0.25, 0});
  profile.stages.resize(kMostRows + 1, {7, 0, true});
  ASSERT_TRUE(WriteProject(path, project));
  profile.points.pop_back();
  profile.tones.pop_back();
  profile.stages.pop_back();
  EXPECT_TRUE(std::get<Project>(ReadProject(path)) == project);
}

TEST(RandomProject, OddLinesAreReadSafely) {
  const Project present{.profile = {.lines = 8192, .tones = {{1, 2, 3, 4}}, .averages = 40}, .strategy = 1};
  const Project read = ProjectOf(
      "[PROFILE START]\nLogarithmic\n-5\n20 0.01 3.04 oops\n0 1 1 1\n30 1 1 1\n[PROFILE STOP]\n"
      "[SCHEDULE START]\n100 250 2\n0 50 0\n200 -4 x\n[SCHEDULE STOP]\n",
      present);
  EXPECT_TRUE((read == Project{{true, 8192, {{20, 0.01, 3, 0}}, {}, {{100, 100, true}, {200, 0, false}}, 40}}));

  const Project bare = ProjectOf("[PROFILE START]\n[PROFILE STOP]\n[CONTROL START]\n[CONTROL STOP]\n",
                                 {.profile = {.points = {{20, 1}, {200, 1}}, .stages = {{60}}}, .strategy = 1});
  EXPECT_TRUE(bare.profile.points.empty() && bare.profile.stages.empty()) << "not those of the project before";
}

TEST(RandomProject, TheExamplesMayStart) {
  for (int number = 1; number <= 4; ++number) {
    const auto project =
        std::get<Project>(ReadProject(shaker::TemplatePath(QString("example_RSX_%1.rsx").arg(number))));
    EXPECT_FALSE(CheckForStart(project.profile, test::ShippedShaker(), 25'000)) << number;
    EXPECT_FALSE(project.profile.stages.empty());
  }
}

}  // namespace
}  // namespace qelora::randshake
