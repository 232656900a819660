#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "desk.h"
#include "simulator/section_filter.h"
#include "support/process.h"
#include "support/trace.h"

namespace qelora::simulator {
namespace {

using namespace std::chrono_literals;
using qxadc::Side;

/// It has digital lines and PWM.
constexpr int kHeaterType = 4;

/// The voltage of the last sample before that moment.
double InputAt(const test::RigModule& description, int input, double clock_s) {
  return test::Trace(description).InputBetween(input, clock_s - 0.001, clock_s).volts.back();
}

void FillDacWithNoise(Desk& desk) {
  std::minstd_rand random;
  for (std::int16_t& sample : desk.Ring(Side::kDac)) sample = static_cast<std::int16_t>(random() % 2001 - 1000);
}

TEST(Plant, SectionsAreTheBilinearTransformPrewarpedBelowAQuarterOfTheRate) {
  const test::RigFilter filters[] = {
      {test::Resonance(500), test::LowPass(20'000, 2)},
      {test::LowPass(30'000, 0.5)},                 // Not pre-warped.
      {{{-2, 100}, {-3, -9000}}, {{3}, {2}}},       // Of first order, and a plain factor.
      {{{1000}, {1, 0}}, {{1e6, 0}, {1, 0, 4e7}}},  // Poles on the imaginary axis.
  };
  test::RigModule description{.dac_outputs = 1, .trace = test::ScratchPath("trace")};
  for (const test::RigFilter& filter : filters) description.inputs << test::Loop(0, -0.5, 0.001234, filter);
  Desk desk(description);
  FillDacWithNoise(desk);
  desk.StartBoth();
  desk.Run(200ms);
  InputAt(description, 0, desk.Clock() - 0.001);
  test::Trace(description).OutputBetween(0, 0, desk.Clock() - 0.001);

  const auto errors = test::PythonNumbers(R"(
import json, sys, numpy as np
from scipy import signal
drive = np.fromfile(sys.argv[1] + '.out', '<f4').astype(float)
inputs = np.fromfile(sys.argv[1] + '.in', '<f4').reshape(-1, 4)[:4900].T
for (term,), got in zip(json.loads(sys.argv[2])['modules'][0]['inputs'], inputs):
    y = drive
    for section in term['loop']['filter']:
        b, a = section['b'], section['a']
        omega = abs(a[-1] / a[0]) ** (1 / max(len(a) - 1, 1)) if len(a) > 1 else 0
        rate = omega / 2 / np.tan(omega / 2e5) if 0 < omega < 2 * np.pi * 25000 else 1e5
        y = signal.lfilter(*signal.bilinear(b, a, rate), y)
    wanted = -0.5 * np.interp(np.arange(len(got)) * 4 - 123.4, np.arange(-1, len(y)), np.r_[0, y])
    print(np.abs(got - wanted).max() / np.abs(wanted).max())
)",
                                          {description.trace, test::RigText({description})});
  EXPECT_THAT(errors, testing::AllOf(testing::SizeIs(4), testing::Each(testing::Lt(1e-6))));
}

TEST(Plant, ASlowSectionKeepsItsPrecisionAtAHighRate) {
  SectionFilter two_lags_of_10_s({.order = 2, .b = {0.01}, .a = {0.01, 0.2}});
  two_lags_of_10_s.SetRate(1e6);
  std::vector<double> step;
  for (int second = 0; second < 10; ++second) two_lags_of_10_s.Filter(step = std::vector(1'000'000, 1.0));
  EXPECT_NEAR(step.back(), 1 - 2 / std::exp(1), 1e-6);
}

TEST(Plant, SamplesDoNotDependOnHowTimeIsCut) {
  for (const double dac_rate_hz : {100'000, 30'000, 10'000}) {
    test::RigModule description = test::StandardShaker();
    description.type = 3;  // It has a latency.
    description.dac_rate_hz = dac_rate_hz;
    description.inputs << test::Decaying(test::Gated(test::Loop(0, 1, 0, {test::Lag(0.001)}), 0.01, 0.03, 0.07), 0.1)
                       << test::LineLoop(1, 1, 0.01234, {test::Resonance(100)})
                       << test::Gated(test::Noise(1, 1), 0.00123, 0.004, 0.00567);
    const auto samples = [&](std::chrono::nanoseconds longest_step) {
      Desk desk(description);
      FillDacWithNoise(desk);
      desk.StartBoth();
      desk.module.WriteDigitalPort(2, 2);
      std::minstd_rand random;
      for (const auto end = desk.time + 300ms; desk.time < end;) {
        desk.Run(std::min(end - desk.time, longest_step / static_cast<int>(1 + random() % 5)));
      }
      const auto ring = desk.Ring<std::int32_t>(Side::kAdc, 7500 * 6);
      return std::vector(ring.begin(), ring.end());
    };
    const auto whole = samples(2s);
    EXPECT_TRUE(samples(70us) == whole) << dac_rate_hz;
    EXPECT_TRUE(samples(4ms) == whole) << dac_rate_hz;
  }
}

TEST(Plant, AHeaterGoesOnThroughAPauseANewRateAndASpellSwitchedOff) {
  const test::RigModule description{
      .type = kHeaterType,
      .inputs = {test::LineLoop(3, 1, 0.2, {test::Lag(0.5)}), test::LineLoop(3), test::LineLoop(2)},
      .trace = test::ScratchPath("trace")};
  Desk desk(description);
  desk.module.Start(Side::kAdc);
  desk.module.WriteDigitalPort(0b1100, 0);
  desk.Run(100ms);
  desk.module.WriteDigitalPort(0b1100, 0b1001);
  desk.Run(100ms);
  EXPECT_THAT(desk.Ring(Side::kAdc).subspan(2499 * 3, 6), testing::ElementsAre(0, 0, 0, 0, 3277, 0));

  desk.module.Stop(Side::kAdc);
  desk.Run(200ms);
  desk.module.Start(Side::kAdc);
  desk.Run(100ms);
  desk.Set([](qxadc::DeviceInfoBlock& block) {
    block.adc_channel_mask = 0b10;
    block.adc_rate_code *= 2;
  });
  desk.Run(301ms);
  EXPECT_NEAR(InputAt(description, 0, desk.Clock() - 0.001), 0.632, 0.001);
}

TEST(Plant, AnEditKeepsTheStateUnlessItChangesSourceOrFilter) {
  const auto with = [](const QStringList& inputs) {
    return test::RigModule{.type = kHeaterType, .inputs = inputs, .trace = test::ScratchPath("trace")};
  };
  const test::RigFilter lag{test::Lag(0.5)};
  const test::RigModule description = with(QStringList(5, test::PwmLoop(1, 1, 0, lag)));
  Desk desk(description);
  desk.module.Start(Side::kAdc);
  desk.SetPwm({900, 250, 250}, {0, 1, 1});
  for (int second = 0; second < 5; ++second) desk.Run(1s);
  const double edited_s = desk.Clock();
  desk.module.SetSurroundings(
      Desk::Parse(with({test::PwmLoop(1, 0.5, 0, lag), test::PwmLoop(1, 1, 0.3, lag), test::PwmLoop(2, 1, 0, lag),
                        test::PwmLoop(1, 1, 0, {test::Lag(1)}), test::PwmLoop(0)}))
          .surroundings);
  desk.Run(501ms);

  const auto input = [&](int number) {
    return test::Trace(description).InputBetween(number, edited_s + 1e-6, edited_s + 0.5).volts;
  };
  EXPECT_THAT(input(0), testing::Each(testing::FloatNear(0.125f, 2e-5f)));
  EXPECT_THAT(input(1), testing::Each(testing::FloatNear(0.25f, 2e-5f)));
  EXPECT_NEAR(input(2).back(), 0.25 * (1 - std::exp(-1)), 1e-4);
  EXPECT_NEAR(input(3).back(), 0.25 * (1 - std::exp(-0.5)), 1e-4);
  EXPECT_THAT(input(4), testing::Each(0));
}

}  // namespace
}  // namespace qelora::simulator
