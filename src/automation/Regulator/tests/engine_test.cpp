#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numeric>

#include "automation/Regulator/control_loop.h"
#include "automation/Regulator/dac_schedule.h"
#include "automation/Regulator/waveform.h"
#include "dsp/statistics.h"
#include "platform/text.h"

namespace qelora::regulator {
namespace {

TEST(Profile, HoldsItsFirstValueRampsAndEnds) {
  const Profile profile({{2, 500}, {10, 1500}, {0, 100}, {1, 300}});
  for (const auto& [time_s, value] : {std::pair(0.0, 500), {2, 500}, {7, 1000}, {12, 100}, {12.5, 200}}) {
    EXPECT_EQ(profile.ValueAt(time_s), value) << time_s;
  }
  EXPECT_EQ(profile.ValueAt(13), std::nullopt);
  EXPECT_EQ(Profile({{1, 7}}).ValueAt(100), 7);
  EXPECT_EQ(Profile().ValueAt(0), std::nullopt);
}

TEST(ControlLaw, TheRelayKeepsItsStateInsideTheBand) {
  Settings settings;
  settings.out_min = -100;
  ControlLaw law;
  for (const auto& [measured, level] :
       {std::pair(10.5, 0), {8.9, 3300}, {11, 3300}, {11.1, -100}, {9, -100}, {8, 3300}}) {
    const Drive drive = law.Step(settings, measured, 10);
    EXPECT_EQ(drive.level, level) << measured;
    EXPECT_EQ(drive.line_high, level == 3300) << measured;
  }
  settings.out_max = 2000;
  EXPECT_EQ(law.Step(settings, 10, 10).level, 2000) << "a new limit holds there too";
  settings.invert = 1;
  EXPECT_FALSE(law.Step(settings, 8, 10).line_high);
}

TEST(ControlLaw, EachPidTermAnswersAStepOfTheErrorAsTheTextbookSays) {
  // After n steps the smoothed error of a step of 1 is 1 - aⁿ.
  constexpr int kSteps = 4;
  const double a = std::exp(-0.2), smoothed = 1 - std::pow(a, kSteps);
  const struct {
    std::int32_t Settings::*term;
    double output;
  } cases[] = {{&Settings::use_p, 100 * smoothed},
               {&Settings::use_i, 100 * 0.2 * (kSteps - a * smoothed / (1 - a))},
               {&Settings::use_d, 100 * 1.25 * (1 - a) * std::pow(a, kSteps - 1)}};
  for (const auto& [term, output] : cases) {
    Settings settings;
    settings.pid_mode = settings.*term = 1;
    ControlLaw law;
    Drive drive;
    for (int step = 0; step < kSteps; ++step) drive = law.Step(settings, 0, 1);
    EXPECT_NEAR(drive.level, output, 1e-9);
  }
}

TEST(ControlLaw, TheIntegralDoesNotWindUpAndDutiesStayNumbers) {
  Settings settings;
  settings.pid_mode = settings.use_i = 1;
  settings.tk = 0.1;
  settings.duty_min = 20;
  settings.duty_max = 60;
  ControlLaw law;
  for (int step = 0; step < 1000; ++step) law.Step(settings, 0, 1);
  EXPECT_DOUBLE_EQ(law.Step(settings, 0, 1).duty, 0.6);
  EXPECT_LT(law.Step(settings, 2, 1).level, 3300);
  settings.out_max = 0;
  EXPECT_DOUBLE_EQ(law.Step(settings, 0, 1).duty, 0.2);
}

TEST(ControlLoop, RepeatsTheOutputWithoutAMeasurementAndAfterTenSuchStepsSwitchesItOff) {
  Settings settings;
  settings.pid_mode = settings.use_i = 1;
  settings.set_value = 1;
  ControlLoop loop;
  const double level = loop.Step(settings, true, 0).drive.value().level;
  for (int miss = 1; miss < 10; ++miss) EXPECT_EQ(loop.Step(settings, true, NAN).drive.value().level, level);
  EXPECT_GT(loop.Step(settings, true, 0).drive.value().level, level);
  for (int miss = 1; miss < 10; ++miss) loop.Step(settings, true, NAN);
  EXPECT_FALSE(loop.Step(settings, true, INFINITY).drive);

  EXPECT_FALSE(loop.Step(settings, false, 0).drive);
  EXPECT_EQ(loop.Step(settings, true, 0).drive.value().level, level);
}

TEST(ControlLoop, ADriveThatIsHeldObeysNewLimits) {
  Settings settings;
  settings.set_value = 1000;
  ControlLoop loop;
  ASSERT_EQ(loop.Step(settings, true, 0).drive.value().level, 3300);
  settings.out_max = 2000;
  EXPECT_EQ(loop.Step(settings, true, NAN).drive.value().level, 2000);
  settings.out_min = settings.out_max = 3000;
  EXPECT_EQ(loop.Step(settings, true, NAN).drive.value().level, 2000) << "it is never raised";
}

TEST(MeanAfterGap, HumGoesIntoNoMeanWhereverTheGapEnds) {
  constexpr int kRateHz = 1000;
  std::vector<float> second(kRateHz);
  for (int n = 0; n < kRateHz; ++n) second[n] = 1 + 10 * std::sin(2 * std::numbers::pi * 50 * n / kRateHz);
  EXPECT_NEAR(MeanAfterGap(second, kRateHz), 1, 1e-4);
  for (int gap = 0; gap < kRateHz; ++gap) {
    second[gap] = gap % 2 == 0 ? NAN : INFINITY;
    const double mean = MeanAfterGap(second, kRateHz);
    if (kRateHz - 1 - gap < kRateHz * kStepS) {
      EXPECT_TRUE(std::isnan(mean)) << gap;
    } else {
      EXPECT_NEAR(mean, 1, 1e-4) << gap;
    }
  }
  EXPECT_EQ(MeanAfterGap(std::vector<float>{9, NAN, 3}, 2), 3) << "a slow sensor's sample is a mean by itself";
}

TEST(ControlLoop, BeginsTheLawAnewAfterEveryTimeWithoutControl) {
  Settings settings;
  settings.pid_mode = settings.use_p = settings.use_i = 1;
  settings.set_value = 1;
  ControlLoop loop;
  const double first_level = loop.Step(settings, true, 0).drive.value().level;
  const std::function<void()> lapses[] = {[&] { loop.Skip(30); }, [&] { loop.LoseInput(settings); },
                                          [&] {
                                            for (int miss = 0; miss < 10; ++miss) loop.Step(settings, true, NAN);
                                          }};
  for (const auto& lapse : lapses) {
    for (int step = 0; step < 10; ++step) EXPECT_GT(loop.Step(settings, true, 0).drive.value().level, first_level);
    lapse();
    EXPECT_EQ(loop.Step(settings, true, 0).drive.value().level, first_level);
  }
}

TEST(Waveform, ASineRunsOnAcrossBlocksAndASquareWaveWithoutDutyHasNoPulse) {
  Settings settings;
  settings.amplitude_modulation = 1;
  settings.pwm_frequency = 7;
  Waveform waveform;
  std::vector<float> block(200);
  for (int step = 0; step < 2; ++step) waveform.Render(settings, {.sine_peak = 5}, 1000, block);
  for (int i = 0; i < 200; ++i) ASSERT_NEAR(block[i], 5 * std::sin(2 * std::numbers::pi * 7 * (200 + i) / 1000), 1e-4);

  settings.pwm = 1;
  waveform.Render(settings, ControlLaw().Step(settings, 10, 0), 1000, block);
  EXPECT_EQ(dsp::MinMax(block).Peak(), 0);
}

TEST(DacSchedule, AShortHoldUpLeavesNoSeamAndTheLongerLeadAfterALongOneGoesAwayWithoutAny) {
  constexpr int kRateHz = 1000;
  constexpr std::pair<double, double> kShortHoldUp(10, 10.45), kLongHoldUp(20, 21.2);
  DacSchedule schedule;
  std::vector<std::int64_t> played(70 * kRateHz);
  // The drive counts its samples, as a wave counts its phase.
  std::int64_t drive = 0;
  double lead_s = 0, longest_lead_s = 0;
  for (int step = 1; step <= 60 * kStepsPerSecond; ++step) {
    const double time_s = step * kStepS;
    double now_s = time_s + 0.03;
    for (const auto& [from_s, to_s] : {kShortHoldUp, kLongHoldUp}) {
      if (now_s > from_s) now_s = std::max(now_s, to_s);
    }
    const auto [first, end, held_end] = schedule.Place(time_s, now_s, kRateHz);
    const bool is_late = static_cast<double>(first) < (now_s + 0.04) * kRateHz;
    if (!is_late) std::iota(played.begin() + first, played.begin() + held_end, drive);
    drive += end - first;
    schedule.NoteResult(is_late);
    lead_s = static_cast<double>(end) / kRateHz - time_s;
    longest_lead_s = std::max(longest_lead_s, lead_s);
  }
  for (int i = kRateHz; i < 60 * kRateHz; ++i) {
    if (i == 20 * kRateHz) i = 23 * kRateHz;  // The long hold-up.
    ASSERT_EQ(played[i], played[i - 1] + 1) << i;
  }
  EXPECT_GT(longest_lead_s, 0.55);
  EXPECT_NEAR(lead_s, 0.5, 0.001);
}

TEST(RegulatorSettings, AProfileNameCannotLeaveTheFolder) {
  Settings settings;
  platform::WriteField(settings.profile_name, u"../..\\etc/oven.pfl");
  Validate(settings, {}, {});
  EXPECT_EQ(platform::ReadField(settings.profile_name), "oven.pfl");
}

}  // namespace
}  // namespace qelora::regulator
