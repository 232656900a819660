#include "analysis/tfspectrum/zoom.h"

#include <gmock/gmock.h>

#include "activex/heatplot/heatplot_ctrl.h"
#include "analysis/tfspectrum/panels.h"
#include "analysis/tfspectrum/settings.h"
#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "platform/text.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/signals.h"

namespace qelora::tfspectrum {
namespace {

constexpr Geometry kDefaults{25'000, 200, 10, 0.1f};

std::vector<float> VoltTones(double seconds, std::initializer_list<double> frequencies_hz) {
  std::vector<float> sum(static_cast<std::size_t>(seconds * 25'000));
  for (const double hz : frequencies_hz) dsp::Add(sum, test::SineBlock(sum.size(), hz / 25'000, 1000));
  return sum;
}

/// The highest value of each column.
std::vector<float> HighestOf(const Geometry& geometry, Transform transform, std::span<const float> samples) {
  const std::vector<float> rows = Zoom(geometry, transform).Process(samples);
  std::vector<float> highest(geometry.RowLength());
  for (std::size_t first = 0; first < rows.size(); first += highest.size()) {
    dsp::HoldMaximum(highest, std::span(rows).subspan(first));
  }
  return highest;
}

TEST(Zoom, AToneHasItsColumnAndItsRmsValueInEachTransform) {
  for (const auto transform :
       {Transform::kWignerVille, Transform::kPseudoWignerVille, Transform::kReducedInterference}) {
    for (const int column : {10, 95, 127, 180}) {
      const double hz = kDefaults.FirstColumnHz() + column * kDefaults.BinWidthHz();
      const dsp::Extremum peak = dsp::Maximum(HighestOf(kDefaults, transform, VoltTones(7, {hz})));
      EXPECT_EQ(peak.index, column);
      EXPECT_NEAR(peak.value, 707, 7) << static_cast<int>(transform) << ' ' << hz;
    }
  }
}

TEST(Zoom, TwoTonesHaveACrossTermWhichTheReducedKernelDamps) {
  const std::vector<float> tones = VoltTones(9, {197.5, 202.5});
  const std::vector<float> plain = HighestOf(kDefaults, Transform::kWignerVille, tones);
  const std::vector<float> reduced = HighestOf(kDefaults, Transform::kReducedInterference, tones);
  EXPECT_NEAR(plain[95], 850, 17);
  EXPECT_LT(reduced[95], 170);
  for (const std::span<const float> row : {std::span(plain), std::span(reduced)}) {
    EXPECT_EQ(dsp::Maximum(row.first(80)).index, 63);
    EXPECT_EQ(dsp::Maximum(row.subspan(110)).index, 127 - 110);
  }
}

TEST(Zoom, HasNoFalseLineWhenItsStepIsNoWholeNumberOfSamples) {
  std::vector<float> row = HighestOf({25'000, 8000, 30, 0.1f}, Transform::kPseudoWignerVille, VoltTones(9, {8003.75}));
  const dsp::Extremum peak = dsp::Maximum(row);
  ASSERT_EQ(peak.index, 447);
  std::fill_n(row.begin() + 447 - 60, 121, 0);
  EXPECT_LT(dsp::Maximum(row).value, 0.04 * peak.value);
}

TEST(Zoom, RowsComeAtTheirTimesHoweverTheInputIsCut) {
  Zoom whole(kDefaults, Transform::kWignerVille);
  const std::vector<float> noise = test::GaussianNoise(whole.LeadLength() + 240'000);
  const std::vector<float> rows = whole.Process(noise);
  EXPECT_EQ(rows.size(), (1 + 100) * 192) << "the first at 6.4 s, and a hundred in the next 3.2 s";

  Zoom cut(kDefaults, Transform::kWignerVille);
  cut.Process(std::span(noise).last(7777));
  cut.Reset();
  EXPECT_EQ(cut.Countdown(), 6);
  const std::size_t before_first_row = cut.LeadLength() + 160'000 - 1;
  EXPECT_THAT(cut.Process(std::span(noise).first(before_first_row)), testing::IsEmpty());
  EXPECT_EQ(cut.Countdown(), 0);
  std::vector<float> gathered;
  for (std::size_t first = before_first_row; first < noise.size(); first += 333) {
    const auto piece = std::span(noise).subspan(first, std::min<std::size_t>(333, noise.size() - first));
    std::ranges::copy(cut.Process(piece), std::back_inserter(gathered));
  }
  EXPECT_EQ(gathered, rows);
}

TEST(Zoom, KeepsOnlyItsCapacityAndMakesNoRowLongerThanThat) {
  Zoom zoom({25'000, 10'000, 500, 0.001f}, Transform::kReducedInterference);
  EXPECT_THAT(zoom.Process(VoltTones(41, {10'000})), testing::IsEmpty());
  const Trace trace = zoom.NewestTrace(100);
  ASSERT_EQ(trace.re.size(), 80'000);
  EXPECT_EQ(trace.seconds, 40);
  EXPECT_NEAR(std::hypot(trace.re.front(), trace.im.front()), 1000, 0.5);
}

TEST(Kernel, TheReducedDistributionIsItsDefinition) {
  for (const int length : {32, 256}) {
    const std::vector<float> parts = test::GaussianNoise(2 * length);
    std::vector<std::complex<float>> baseband;
    for (int i = 0; i < length; ++i) baseband.emplace_back(parts[2 * i], parts[2 * i + 1]);
    std::vector<float> row(length * 3 / 4);
    Kernel(Transform::kReducedInterference, length).MakeRow(baseband, row);
    EXPECT_THAT(row,
                testing::Pointwise(testing::FloatNear(1e-3f), test::PythonNumbers(R"(
import sys, numpy as np
z = np.roll(np.fromfile(sys.argv[1], "<c8"), 1)
n = len(z); h, g, m = np.hamming(n // 10), np.hamming(n // 4), n // 8
u = n // 2 + m - 1 + np.arange(len(h))
def spectrum(x):
    lags = np.zeros(n, complex)
    for t in range(-m, m + 1):
        lags[t] = (h * x[u + t] * x[u - t].conj()).sum() * (g[m - 1 + t - np.sign(t)] if t else 1 / h.sum())
    return np.fft.fftshift(abs(np.fft.fft(lags)))[::-1][m:-m]
cycles = 1.5 * np.linspace(-1, 1, n, endpoint=False)[m + 1:n - m + 1]  # In the heterodyne's window.
droop = np.sinc(cycles) / (1 - cycles**2)
print(*np.sqrt(spectrum(z) / spectrum(np.ones(n)).max() / 2) / droop))",
                                                                                  {test::WriteSamples("z", parts)})));
  }
}

TEST(ResonanceAverage, TakesTheWrittenRowsInView) {
  activex::CHeatplotCtrl picture;
  picture.SetColumns(2);
  picture.SetRows(10);
  picture.SetRowStep(0.032);
  EXPECT_THAT(ResonanceAverage(picture), testing::IsEmpty());
  picture.AppendRow(std::vector{0.f, 0.f});
  EXPECT_THAT(ResonanceAverage(picture), testing::IsEmpty());
  for (const float first : {14.f, 1.f, 1.f}) picture.AppendRow(std::vector{first, 4.f});
  EXPECT_THAT(ResonanceAverage(picture), testing::ElementsAre(1, 0.75));
  picture.SetTimeStart(8 * 0.032);
  picture.SetTimeSpan(0.032);
  EXPECT_THAT(ResonanceAverage(picture), testing::ElementsAre(0.25, 1));
}

TEST(TfspectrumSettings, AreMadeValid) {
  const frame::ChannelList channels({{.rate_hz = 100}, {.rate_hz = 30'000}});
  Settings settings{.history_s = 1500, .transform_code = u"FFT", .channel = 1, .trace_interval_s = 0, .resolution = -1};
  Validate(settings, channels);
  EXPECT_EQ(platform::ReadField(settings.transform_code), "WVT");
  EXPECT_THAT((std::vector{settings.history_s, settings.channel, settings.resolution}),
              testing::ElementsAre(1048, 1, 0));
  EXPECT_EQ(settings.trace_interval_s, 0.05);

  settings.centre_hz = NAN;
  Validate(settings, channels);
  EXPECT_EQ(settings.centre_hz, 1);
  EXPECT_DOUBLE_EQ(settings.band_hz, 0.2) << "wider than a twentieth of the centre";
}

}  // namespace
}  // namespace qelora::tfspectrum
