#include <gmock/gmock.h>

#include <QTemporaryDir>
#include <algorithm>
#include <numbers>

#include "analysis/octavespec/remote.h"
#include "platform/files.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::octavespec {
namespace {

QELORA_INSTRUMENT_SCENARIO(octavespec, .settings_file = "octavespec01.cfg", .block_size = 55'648, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {332, 2});

constexpr int kBandCount = 1, kCurves = 2, kFrequencies = 3;
/// The channels are in millivolts, with 0 dB at 0.001.
constexpr double kMillivolt = 0.001;

QString UnitSine(double hz) {
  return test::Sine(hz, std::numbers::sqrt2 * kMillivolt);
}

struct Hosted : test::HostedProgram {
  Hosted() : HostedProgram("octavespec") { Send(Command::kSendCurves); }

  void Send(Command command, double value = 0) { SetParam(static_cast<int>(command), value); }

  /// The curves of a result that is later than the commands so far, and not the first after them.
  std::vector<float> FreshCurves() {
    Send(Command::kSendBandCount);
    NextResult(kBandCount);
    DropResults();
    Send(Command::kSendCurves);
    return NextResult(kCurves);
  }
};

TEST(Hosted, SinesReadTheirLevelsInEveryFraction) {
  const test::Rig rig({.bits = 32, .inputs = {UnitSine(1000), UnitSine(100), UnitSine(1966.75)}});
  Hosted program;
  // The 800 Hz band lies in the next decade, whose anti-aliasing filter already takes a little of 1000 Hz.
  constexpr double kDecadeFilterDb = -0.94;
  EXPECT_TRUE(program.WaitForValue(36.9 + kDecadeFilterDb, 0.05, kCurves, 39));
  std::vector<float> curves = program.FreshCurves();
  ASSERT_EQ(curves.size(), 5u * 51);
  EXPECT_EQ(curves[51 + 40], 1000);
  EXPECT_NEAR(curves[40], 60.0, 0.05);
  EXPECT_NEAR(curves[41], 48.2, 0.05);

  test::Panel panel;
  ASSERT_TRUE(panel.Attach(program.ProcessId()));
  ASSERT_TRUE(panel.Edit<Settings>([](Settings& settings) {
    settings.ChooseChannel(1);
    settings.weighting = Weighting::kA;
    settings.integral_levels = 1;
  }));
  EXPECT_NEAR(program.FreshCurves().at(30), 40.9, 0.05);

  program.Send(Command::kChannel, 99);
  program.Send(Command::kFraction, 7);
  program.Send(Command::kIntegration, 7);
  program.Send(Command::kMinimumCurve, 1);
  curves = program.FreshCurves();
  ASSERT_EQ(curves.size(), 5u * 400);
  EXPECT_NEAR(curves[344], 60.0, 0.05);
  EXPECT_NEAR(curves[400 + 344], 1966.75, 0.01);
  EXPECT_EQ(curves[2 * 400 + 344], 0);
  EXPECT_NEAR(curves[3 * 400 + 344], 60.0, 0.05);
}

TEST(Hosted, OctavesAtTheFastRateReadInTheirOwnBands) {
  const test::Rig rig({.rate_hz = 250'000, .bits = 32, .inputs = {test::Sum({UnitSine(8), UnitSine(8000)})}});
  Hosted program;
  program.Send(Command::kFraction, 0);
  program.Send(Command::kSendFrequencies);
  const std::vector<float> labels_hz = program.NextResult(kFrequencies);
  ASSERT_EQ(labels_hz.size(), 17u);
  EXPECT_EQ(labels_hz[3], 8);
  EXPECT_EQ(labels_hz[13], 8000);
  program.Send(Command::kSendCurves);
  EXPECT_TRUE(program.WaitForValue(60.0, 0.05, kCurves, 3));
  EXPECT_TRUE(program.WaitForValue(60.0, 0.05, kCurves, 13));
}

TEST(Hosted, WhiteNoiseReadsItsShareOfTheBand) {
  const test::Rig rig({.bits = 32, .inputs = {test::Noise(kMillivolt, 7)}});
  Hosted program;
  program.FreshCurves();  // Else the average could begin before the signal does.
  program.Send(Command::kAveragingTime, 10);
  program.Send(Command::kMaximumCurve, 1);
  std::vector<float> curves;
  do {
    curves = program.NextResult(kCurves);
  } while (curves.at(2 * 51 + 40) == 0);  // A result without a maximum is from before the commands.
  EXPECT_NEAR(curves[40], 42.65, 0.4);
}

TEST(Hosted, AnOffsetIsNotHeardInTheLowBandsAsTheSignalBegins) {
  const test::Rig rig({.bits = 32, .inputs = {test::Sum({UnitSine(1000), test::Dc(100 * kMillivolt)})}});
  Hosted program;
  program.Send(Command::kMaximumCurve, 1);
  std::vector<float> curves;
  ASSERT_TRUE(test::WaitFor([&] {
    curves = program.FreshCurves();
    return !std::isnan(curves[20]);
  }));
  EXPECT_NEAR(curves[40], 60, 0.05);
  for (int band = 0; band < 30; ++band) EXPECT_FALSE(curves[band] > 20 || curves[2 * 51 + band] > 20) << band;
}

TEST(Hosted, APauseOfTheModulesRaisesNoMaximum) {
  const test::Rig rig({.bits = 32, .inputs = {UnitSine(83)}, .dac_outputs = 1});
  constexpr int kFirstAbove1000 = 41;
  Hosted program;
  EXPECT_TRUE(program.WaitForValue(59.7, 0.5, kCurves, 29));
  program.Send(Command::kMaximumCurve, 1);
  const auto highest = [&] {
    const std::vector<float> curves = program.FreshCurves();
    return std::ranges::max(std::span(curves).subspan(2 * 51 + kFirstAbove1000, 51 - kFirstAbove1000));
  };
  program.FreshCurves();
  const float steady = highest();
  test::Client generator;
  for (int pause = 0; pause < 2; ++pause) {
    ASSERT_EQ(generator.ConnectDac(0), 0);
    EXPECT_LT(highest(), steady + 3);
    generator.DisconnectDac(0);
    EXPECT_LT(highest(), steady + 3);
  }
}

TEST(Hosted, StoppedProgramRepeatsAndSavesItsLastResult) {
  const test::Rig rig({.bits = 32, .inputs = {UnitSine(1000)}});
  Hosted program;
  program.Send(Command::kAveragingTime, 0.1);
  program.Send(Command::kYScale, 0);
  ASSERT_TRUE(program.WaitForValue(1, 1e-3, kCurves, 40));
  program.Send(Command::kStop);
  const std::vector<float> last = program.FreshCurves();
  rig.Rewrite({.bits = 32, .inputs = {UnitSine(2000)}});
  EXPECT_THAT(program.FreshCurves(), testing::Pointwise(testing::NanSensitiveFloatEq(), last));

  const QTemporaryDir folder;
  program.SetText(static_cast<int>(Command::kSave), folder.filePath("none/bands.dtu"));
  program.SetText(static_cast<int>(Command::kSave), folder.filePath("bands.dtu"));
  program.Send(Command::kStart);
  EXPECT_TRUE(program.WaitForValue(1, 1e-2, kCurves, 43));
  EXPECT_EQ(test::CountInJournal("none/bands.dtu"), 1);
  EXPECT_THAT(platform::ReadTextLines(folder.filePath("bands.dtu")).value().value(9 + 40).toStdString(),
              testing::MatchesRegex("1000.000\t(1.000|0.999).*"));
}

}  // namespace
}  // namespace qelora::octavespec
