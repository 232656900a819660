#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "platform/files.h"
#include "recording/writer/tests/records.h"
#include "shaker_recorder.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/shaker/scenario/shaker_scenario.h"

namespace qelora {
namespace {

using test::TraceClock;

constexpr int kRateHz = 25'000;
/// The first input, and the first channel.
constexpr int kTable = 0;

/// Whether a measured signal in g is an unbroken piece of the true one in volts.
bool IsPieceOf(std::span<const float> truth, std::span<const float> measured) {
  constexpr float kHalfStepG = 0.002f;
  const auto is_same = [](float volts, float g) { return std::abs(volts / test::kShakerVoltsPerG - g) < kHalfStepG; };
  // Silence at the start would be found in many places, and the middle is in one.
  constexpr std::size_t kSought = 10'000;
  const std::size_t half = measured.size() / 2;
  const auto middle = measured.subspan(half, std::min(half, kSought));
  const std::size_t place =
      std::search(truth.begin(), truth.end(), middle.begin(), middle.end(), is_same) - truth.begin();
  return place < truth.size() && place >= half && truth.size() - place >= measured.size() - half &&
         std::ranges::equal(truth.subspan(place - half, measured.size()), measured, is_same);
}

/// What a program shows, saved as its user would.
struct Look {
  QString path;
  double from_s;  ///< It was on screen at some moment from here
  double to_s;    ///< to here.
};

Look Save(test::RemoteWindow& program, const QString& name) {
  const Look look{test::ScratchPath(name), TraceClock(), 0};
  program.Press("Запись");
  program.ChooseFile(look.path);
  EXPECT_TRUE(test::WaitFor([&] { return QFile::exists(look.path); }));
  return {look.path, look.from_s, TraceClock()};
}

class WatchedSweep : public testing::Test {
 protected:
  explicit WatchedSweep(const test::RigModule& shaker = test::ShakerRecorder()) : shaker_(shaker) {
    test::SaveSensors(test::kRecorderInputs, "g", test::kShakerVoltsPerG, test::kRecorderSerial, test::kRecorderType);
  }

  /// The table's true voltage around a look; what was on screen had been measured a little earlier.
  std::vector<float> TruthAt(const Look& look) const {
    constexpr double kLongestDelayS = 5;
    return scenario_.trace().InputBetween(kTable, look.from_s - kLongestDelayS, look.to_s).volts;
  }

  void ExpectTrueSweep(const Look& look) const {
    std::vector<float> shown;
    for (const QString& line : platform::ReadTextLines(look.path).value().mid(8)) {
      shown.push_back(line.section('\t', 1).toFloat());
    }
    EXPECT_EQ(shown.size(), kRateHz);
    EXPECT_TRUE(IsPieceOf(TruthAt(look), shown));
  }

  /// The tone sweeps on while the analyser averages, so the truth is a range.
  void ExpectTrueSpectrum(const Look& look) const {
    // The sum of all lines is the tone's power, wherever between them it lies.
    const std::vector<double> shown = test::PythonNumbers(R"(
import sys, numpy as np
hz, db = np.loadtxt(sys.argv[1], skiprows=11, encoding='utf-8-sig').T
hann_bandwidth = 1.5
print(hz[db.argmax()], 0.001 * np.sqrt((10 ** (db / 10)).sum() / hann_bandwidth)))",
                                                          {look.path});
    const std::vector<float> truth = TruthAt(look);
    std::vector<double> hz, rms_g;
    for (std::size_t begin = 0; begin + kRateHz / 10 <= truth.size(); begin += kRateHz / 10) {
      const auto block = std::span(truth).subspan(begin, kRateHz / 10);
      const auto crosses = [](float before, float after) { return before < 0 && after >= 0; };
      hz.push_back(10.0 *
                   std::inner_product(block.begin(), block.end() - 1, block.begin() + 1, 0, std::plus(), crosses));
      rms_g.push_back(test::Rms(block) / test::kShakerVoltsPerG);
    }
    constexpr double kLineHz = 12.5;
    EXPECT_THAT(shown[0], IsWithin(hz, kLineHz + 10));
    EXPECT_THAT(shown[1], IsWithin(rms_g, 0.01));
  }

  static testing::Matcher<double> IsWithin(const std::vector<double>& range, double tolerance) {
    const auto [least, most] = std::ranges::minmax(range);
    return testing::AllOf(testing::Ge(least - tolerance), testing::Le(most + tolerance));
  }

  const test::RigModule shaker_;
  const test::ShakerScenario scenario_{shaker_};
};

TEST_F(WatchedSweep, HoldsItsLevelWhileOtherProgramsRecordAndShowIt) {
  test::Client client;
  test::RemoteWindow sweep("sweepshake");
  sweep.Press("Открыть проект ...");
  sweep.ChooseFile(test::ExampleForRecorder("example_SWP_1.kwp"));
  ASSERT_TRUE(sweep.WaitForText("journal", "new_example_SWP_1.kwp загружен"));
  client.WaitForChannel("Sensor 1");
  test::RemoteWindow scope("multiscope");
  test::RemoteWindow analyser("narrowspec");
  test::RemoteWindow recorder("writer");
  recorder.Type("duration", "1000");
  recorder.Type("preamble", "0");
  // A record begins with a whole second, in which the modules may have paused for the shaker's program.
  client.ReadNext(kTable, kRateHz);
  const double record_s = TraceClock();
  recorder.Press("record");

  sweep.Press("Старт");
  ASSERT_TRUE(sweep.WaitForText("journal", "в безопасных пределах", 1, 2 * test::kPatience));
  const double level_s = TraceClock();
  client.WaitSeconds(0, 20);
  const Look shown_sweep = Save(scope, "scope.dtu");
  const Look shown_spectrum = Save(analyser, "spectrum.dtu");
  ASSERT_TRUE(sweep.WaitForText("journal", "Виброиспытания закончены", 1, 2 * test::kPatience));
  const double end_s = TraceClock();
  recorder.Press("stop");
  const QString record = writer::WaitForRecords(1).front();

  for (double from_s = level_s; from_s < end_s; from_s += 0.2) {
    ASSERT_NEAR(scenario_.TablePeak(from_s, from_s + 0.2), 1, 0.15) << from_s - level_s;
  }
  ExpectTrueSweep(shown_sweep);
  ExpectTrueSpectrum(shown_spectrum);
  const std::vector<float> recorded = writer::Samples(record + "sig0001.ana");
  EXPECT_GT(recorded.size(), (end_s - level_s) * kRateHz);
  EXPECT_TRUE(IsPieceOf(scenario_.trace().InputBetween(kTable, record_s - 2, TraceClock()).volts, recorded))
      << std::ranges::count_if(recorded, [](float sample) { return std::isnan(sample); }) << " samples are missing";
}

/// `autolog` beside the test, on the module that drives the shaker.
class RecordedSweep : public WatchedSweep, public testing::WithParamInterface<bool> {
 protected:
  RecordedSweep() : WatchedSweep(test::ShakerRecorder(GetParam())) {}
};

TEST_P(RecordedSweep, RunsOnUndisturbedWhileAutologReadsAndSetsUpTheModule) {
  test::RemoteWindow sweep("sweepshake");
  sweep.Press("Открыть проект ...");
  sweep.ChooseFile(test::ExampleForRecorder("example_SWP_1.kwp"));
  ASSERT_TRUE(sweep.WaitForText("journal", "new_example_SWP_1.kwp загружен"));
  sweep.Press("Старт");
  ASSERT_TRUE(test::WaitFor([&] { return scenario_.DrivePeak(TraceClock() - 0.2, TraceClock()) > 0; }))
      << sweep.Text("journal")->toStdString();
  const double driven_s = TraceClock();
  test::RemoteWindow autolog("autolog");
  int listings = 0;
  for (; !sweep.Text("journal")->contains("в безопасных пределах"); ++listings) {
    ASSERT_TRUE(autolog.WaitForText("card_files", "199.DAT"));
    ASSERT_LT(TraceClock(), driven_s + 60);
    autolog.Press("refresh");
  }
  const double level_s = TraceClock();
  EXPECT_GT(listings, 10);
  for (double from_s = driven_s; from_s < level_s; from_s += 0.1) {
    EXPECT_GT(scenario_.DrivePeak(from_s, from_s + 0.1), 0) << from_s - driven_s;
  }

  autolog.Press("parameters");
  autolog.Press("Включать генератор синуса");
  autolog.Press("Сохранить");
  autolog.Press("Да");  // The recordings on the card are of other sensors.
  EXPECT_TRUE(autolog.WaitForText("message", "выход занят"));
  autolog.TryPress("OK");
  autolog.Press("download");
  EXPECT_TRUE(autolog.WaitForText("pc_files", "sig0001.ana")) << autolog.Text("message").value_or("").toStdString();
  autolog.Press("Выход");
  EXPECT_EQ(autolog.process().WaitForExit(), 0);
  const double closed_s = TraceClock();
  for (double from_s = level_s; from_s < closed_s; from_s += 0.1) {
    ASSERT_NEAR(scenario_.TablePeak(from_s, from_s + 0.1), 1, 0.15) << from_s - level_s;
  }
}

INSTANTIATE_TEST_SUITE_P(On, RecordedSweep, testing::Bool(),
                         [](const auto& bus) { return bus.param ? "Ethernet" : "Usb"; });

}  // namespace
}  // namespace qelora
