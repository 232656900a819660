#include <gmock/gmock.h>

#include <limits>

#include "analysis/eventtrigger/event_file.h"
#include "analysis/eventtrigger/event_rows.h"
#include "analysis/eventtrigger/remote.h"
#include "analysis/eventtrigger/worker.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/signals.h"

namespace qelora::eventtrigger {
namespace {

using testing::ElementsAre;

const frame::ChannelList kChannels({{.id = 10, .rate_hz = 25'000},
                                    {.id = 11, .rate_hz = 1000},
                                    {.id = 12, .rate_hz = 50},
                                    {.id = 13, .rate_hz = 300}});

Settings Valid(Settings settings) {
  Validate(settings, kChannels);
  return settings;
}

TEST(Settings, FollowTheRateOnlyWhenItChanges) {
  Settings s = Valid({.channels = {1}});
  EXPECT_EQ(std::tuple(s.history, s.block, s.short_samples, s.long_samples, s.band.low_hz, s.band.high_hz, s.poll_ms),
            std::tuple(20'000, 500, 40, 400, 10, 400, 20));

  s.band = {300, 20};
  s.windows = {0.0579, 0.1};
  s.block = 7;
  s = Valid(s);
  EXPECT_EQ(std::tuple(s.block, s.short_samples, s.long_samples, s.band.low_hz, s.band.high_hz),
            std::tuple(500, 57, 579, 20, 300));
  for (int samples = 10; samples <= 1636; ++samples) {
    s.windows = {samples / 1000.0f, samples / 100.0f};
    ASSERT_EQ(Valid(Valid(s)).short_samples, samples);
  }

  s.ChooseChannel(0, 3);
  s = Valid(s);
  EXPECT_EQ(std::tuple(s.history, s.block, s.short_samples, s.band.low_hz), std::tuple(19'950, 150, 40, 3));
}

TEST(Settings, AVectorNeedsOneRateAndAnUnusableXGivesWay) {
  EXPECT_EQ(Valid({.channels = {1, 1, 1}, .components = 3}).components, 3);
  EXPECT_EQ(Valid({.channels = {1, 1, 0}, .components = 3}).components, 1);
  const Settings s = Valid({.channels = {2, 2, 3}, .channel_ids = {12, 12, 13}, .components = 3});
  EXPECT_EQ(std::tuple(s.components, s.channels[0], s.channel_ids[0], s.rate_hz), std::tuple(1, 3, 13, 300));
}

TEST(Limits, ClampWindowsEdgesAndCompression) {
  const CConfineParamEventtrigger limits(1000);
  EXPECT_NEAR(limits.ClampWindows({2, 2}).short_s, std::sqrt(0.01 * 18 / 11), 1e-6);
  EXPECT_NEAR(limits.ClampWindows({5, 99}).long_s, 180.0 / 11, 1e-5);
  EXPECT_FLOAT_EQ(limits.ClampBand({-1, 0}).high_hz, 0.04);
  EXPECT_EQ(limits.ClampBand({450, 400}, EditedEdge::kLow).low_hz, 400);
  EXPECT_EQ(limits.ClampBand({10, 5}, EditedEdge::kHigh).high_hz, 10);
  EXPECT_EQ(limits.ClampCompression(100), 1000);
  EXPECT_EQ(CConfineParamEventtrigger(200).ClampCompression(9000), 4000);
  EXPECT_EQ(CConfineParamEventtrigger(25'000).ClampCompression(1e9), 250'000);
}

TEST(Remote, CommandsWaitForTheApply) {
  const auto command = [](int code, double value) { return unit::UnitCommand{code, value, {}, {}}; };
  const Settings present = Valid({.channels = {1}});
  PendingSettings pending;
  EXPECT_FALSE(pending.Take(command(kLowEdge, 450), present));
  EXPECT_FALSE(pending.Take(command(kCompression, 1999.6), present));
  const Settings wanted = *pending.Take(command(kApply, 0), present);
  EXPECT_EQ(std::tuple(wanted.band.low_hz, wanted.band.high_hz, wanted.compression), std::tuple(400, 400, 2000));
  EXPECT_EQ(pending.Take(command(kApply, 0), present)->compression, 1000);
}

TEST(Detector, EqualsNumpysSlidingMeansWithLongWindowsAndAfterFallingSilent) {
  constexpr int kBlock = 10'000, kLength = 80'000, kShort = 1500, kLong = 16'250;
  std::vector<float> samples = test::GaussianNoise(kLength);
  for (int i = 0; i < kLength; ++i) samples[i] *= i >= 41'000 ? 1e-12 : i >= 30'000 ? 5000 : 1000;
  CDetectorShiftEventtrigger detector({1, 20'000, kBlock, kShort, kLong, 3});
  std::vector<float> detection;
  for (int first = 0; first < kLength; first += kBlock) {
    const std::vector<std::vector<float>> block{{samples.begin() + first, samples.begin() + first + kBlock}};
    detector.ProcessBlock(block, kBlock);
    std::ranges::copy(detector.Detection(first, first + kBlock), std::back_inserter(detection));
  }

  const std::vector<double> error =
      test::PythonNumbers(R"(
import sys, numpy as np
x, d = (np.abs(np.fromfile(path, np.float32)).astype(float) for path in sys.argv[1:])
mean = lambda n: np.convolve(x, np.ones(n) / n)[:len(x)]
ratio = mean(1500) / np.roll(mean(16250), 1499)
ratio[:17750] = 1
print(np.max(np.abs(d / ratio - 1))))",
                          {test::WriteSamples("x", samples), test::WriteSamples("d", detection)});
  EXPECT_LT(error.at(0), 1e-6);
}

TEST(Analysis, FindsThePeriodInEveryOrderOfLeavesAndBearsSilence) {
  const auto analyse = [](std::vector<float> samples) {
    return AnalyseEvent({.components = {samples}, .detection = std::vector<float>(samples.size()), .rate_hz = 1000});
  };
  for (const double hz : {10.0, 41.0, 100.0, 166.0, 209.0, 334.0, 459.0}) {
    EXPECT_NEAR(1 / analyse(test::SineBlock(2000, hz / 1000)).period.value().value, hz, 4);
  }
  EXPECT_FALSE(analyse(test::SineBlock(384, 0.1)).period);
  const Finding silent = analyse(std::vector<float>(385)).period.value();
  EXPECT_EQ(std::tuple(silent.value, silent.index), std::tuple(-1, 0u));
}

TEST(Analysis, DirectionsCountClockwiseFromY) {
  const struct {
    std::vector<float> vector;
    float azimuth, elevation;
  } cases[] = {{{0, 1, 0}, 0, 0},     {{1, 0, 0}, 90, 0},  {{0, -1, 0}, 180, 0},
               {{-1, 0, 1}, 270, 45}, {{0, 0, 1}, 90, 90}, {{0, 0, 0}, 90, 0}};
  for (const auto& [vector, azimuth, elevation] : cases) {
    EXPECT_NEAR(MomentOf(0, vector).direction->azimuth_degrees, azimuth, 1e-4);
    EXPECT_NEAR(MomentOf(0, vector).direction->elevation_degrees, elevation, 1e-4);
  }
}

TEST(Analysis, TheLargestDIsReportedWithTheSignalThatMadeItSo) {
  EventRecord record{.short_window = 40,
                     .components = {std::vector<float>(500), std::vector<float>(500, 0.01f), std::vector<float>(500)},
                     .detection = std::vector<float>(500, 1)};
  std::fill_n(record.components[0].begin() + 100, 200, 1.0f);  // A burst along X after noise along Y.
  record.detection[70] = 20;
  const Finding largest = AnalyseEvent(record).detector_maximum;
  EXPECT_EQ(largest.value, 20);
  EXPECT_NEAR(largest.moment.amplitude, 1, 0.001);
  EXPECT_NEAR(largest.moment.direction->azimuth_degrees, 90, 1);
}

TEST(Monitor, APointHoldsExactlyItsSamplesAndSkippedTimeStaysEmpty) {
  MonitoredCurve curve(5, 3, {0, 0});
  EXPECT_FALSE(curve.Add(0, std::vector<float>{1, 2}));
  EXPECT_TRUE(curve.Add(2, std::vector<float>{3, 9, -4, 1, 7}));
  EXPECT_TRUE(curve.Add(7, std::vector<float>{1, 1}));
  EXPECT_TRUE(curve.Add(12, std::vector<float>{-1, -2, -3}));
  EXPECT_THAT(curve.Maxima(), ElementsAre(3, 9, 7, testing::IsNan(), 0));
  EXPECT_THAT(curve.Minima(), ElementsAre(0, -4, 0, testing::IsNan(), -3));
  EXPECT_EQ(curve.End(), 15);
}

TEST(Files, HoldAsMuchAroundTheEventAsTheHistoryAllows) {
  EXPECT_EQ(StretchToSave(50'000, 51'000, 20'000), (Stretch{48'000, 53'000}));
  EXPECT_EQ(StretchToSave(50'000, 60'000, 20'000), (Stretch{47'000, 63'000}));
  EXPECT_EQ(StretchToSave(50'000, 68'000, 20'000), (Stretch{50'000, 66'000}));
}

TEST(Files, NameTheirBandInPlainNumbers) {
  const CWriterDTU writer{.band = {250, 10'000}, .rate_hz = 25'000};
  EXPECT_TRUE(writer.Text({.components = {{0}}}).contains("Fmin = 250 Гц\n\tFmax = 10000 Гц\n"));
}

TEST(Worker, AGapOrANanEndsTheEventAtTheLastGoodSampleAndReleasesItsFile) {
  for (const bool is_gap : {false, true}) {
    Worker worker(Valid({.channels = {1}, .saves_events = 1}));
    const auto process = [&](std::int64_t end, double peak, bool with_nan = false) {
      std::vector<std::vector<float>> block{test::SineBlock(500, 0.1, peak)};
      if (with_nan) block[0][200] = std::numeric_limits<float>::quiet_NaN();
      return worker.Process(block, end, 0);
    };
    for (const int end : {500, 1000, 1500, 2000}) EXPECT_TRUE(process(end, 1).events.empty());
    EXPECT_EQ(process(2500, 10).events.size(), 1u);

    const Results broken = is_gap ? process(4000, 10) : process(3000, 10, true);
    ASSERT_EQ(broken.events.size(), 1u);
    const double last_good_s = is_gap ? 2.499 : 2.699;
    EXPECT_DOUBLE_EQ(broken.events[0].moment.time_s, last_good_s);
    ASSERT_EQ(broken.files.size(), 1u);
    EXPECT_NEAR(broken.files[0].first_time_s + broken.files[0].components[0].size() / 1000.0, last_good_s + 0.001,
                1e-9);

    EXPECT_TRUE(process(4500, 10).events.empty());
    EXPECT_EQ(process(5000, 100).events.size(), 1u);
  }
}

TEST(EventRows, AmplitudesOfAnySizeAreReadWithoutAnExponent) {
  for (const auto& [amplitude, text] : {std::pair(0.0141421f, "0.0141"), {14.1421f, "14.1"}, {14'142.1f, "14142"}}) {
    EXPECT_EQ(RowOf({.is_start = true, .moment = {.amplitude = amplitude}}).cells[1], text);
  }
}

}  // namespace
}  // namespace qelora::eventtrigger
