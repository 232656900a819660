#include <functional>

#include "analysis/histview/settings.h"
#include "analysis/tfspectrum/settings.h"
#include "analysis/tfspectrum/zoom.h"
#include "analysis/thdgauge/distortion.h"
#include "analysis/thdgauge/settings.h"
#include "analysis/waveletview/settings.h"
#include "support/running.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

using bench::Running;
using bench::SpeedTarget;

const SpeedTarget kZoomLoad("tfspectrum: defaults, % of a core", 3,
                            [] { return Running<tfspectrum::Settings>("tfspectrum", 25'000, 6).Load(); });

/// A transform of 65,536 samples, which takes 16.4 s to fill.
Running<tfspectrum::Settings> LongReducedInterference(double seconds) {
  return {"tfspectrum", 50'000, seconds, [](tfspectrum::Settings& settings) {
            settings.centre_hz = 20'000;
            settings.band_hz = 1000;
            settings.resolution = 1;
            settings.Choose(tfspectrum::Transform::kReducedInterference);
          }};
}

// The engine alone shows that it keeps up: a program that fell behind would also take less than a core.
const SpeedTarget kLongRow("tfspectrum: RID of 65,536, time of a row / its 82 ms", 0.3, [] {
  const tfspectrum::Geometry geometry{50'000, 20'000, 1000, 0.05f};
  tfspectrum::Zoom zoom(geometry, tfspectrum::Transform::kReducedInterference);
  zoom.Process(test::GaussianNoise(820'000));
  const std::vector<float> step = test::GaussianNoise(4096);
  return bench::Seconds([&] { benchmark::DoNotOptimize(zoom.Process(step)); }) / geometry.RowStepSeconds();
});

const SpeedTarget kLongLoad("tfspectrum: RID of 65,536, % of a core", 30,
                            [] { return LongReducedInterference(16).Load(); });

const SpeedTarget kLongMemory("tfspectrum: RID of 65,536, MB resident", 200,
                              [] { return LongReducedInterference(35).Megabytes(); });

double WaveletLoad(int levels) {
  return Running<waveletview::Settings>("waveletview", 50'000, 2, [=](auto& s) { s.levels = levels; }).Load();
}

const SpeedTarget kWaveletLoad("waveletview: defaults at 50 kHz, % of a core", 4, [] { return WaveletLoad(7); });
const SpeedTarget kWaveletRows("waveletview: 25,000 rows a second, % of a core", 5, [] { return WaveletLoad(1); });

const SpeedTarget kAnalysis("thdgauge: 50,000 samples / three bare transforms", 3, [] {
  const std::vector<float> block = test::SineBlock(50'000, 100.04 / 50'000);
  thdgauge::DistortionMeter meter(50'000, 50'000, 0);
  dsp::RealFft spectrum(262'144), period(131'072);
  return bench::Ratio([&] { benchmark::DoNotOptimize(meter.Measure(block)); },
                      [&] {
                        spectrum.Forward();
                        period.Inverse();
                        period.Inverse();
                      });
});

const SpeedTarget kDistortionLoad("thdgauge: 50,000 samples a second, % of a core", 2,
                                  [] { return Running<thdgauge::Settings>("thdgauge", 50'000, 1).Load(); });

void WithAllLaws(histview::Settings& settings) {
  settings.averaging_s = 0.1f;
  settings.normal_law = settings.harmonic_law = settings.chi_square_law = true;
}

const SpeedTarget kHistogramLoad("histview: 65,536 columns and three laws each 0.1 s, % of a core", 5,
                                 [] { return Running<histview::Settings>("histview", 25'000, 1, WithAllLaws).Load(); });

/// With the interval full.
std::function<void()> HistogramPass(float interval_s) {
  histview::Settings settings{.interval_s = interval_s};
  WithAllLaws(settings);
  histview::SlidingCounts counts = settings.NewCounts({.rate_hz = 25'000, .max_level = 8, .min_level = 8.0f / 32'768});
  const std::vector<float> slot = test::GaussianNoise(counts.slot_length());
  for (int filled = 0; filled < 10 * interval_s; ++filled) counts.Add(slot);
  histview::DistributionFitter fitter(counts.axis(), settings.y_mode, settings.ShownLaws());
  return [=]() mutable {
    counts.Add(slot);
    benchmark::DoNotOptimize(fitter.Fit(counts));
  };
}

const SpeedTarget kLongInterval("histview: a pass at 500 s / at 1 s", 1.25,
                                [] { return bench::Ratio(HistogramPass(500), HistogramPass(1)); });

const SpeedTarget kHistogramMemory("histview: MB resident beyond four bytes for each sample", 100, [] {
  constexpr double kRateHz = 250'000;
  constexpr float kIntervalSeconds = 10;
  const Running<histview::Settings> program("histview", kRateHz, kIntervalSeconds + 1, [](auto& settings) {
    WithAllLaws(settings);
    settings.interval_s = kIntervalSeconds;
  });
  return program.Megabytes() - 4 * kRateHz * kIntervalSeconds / 1e6;
});

}  // namespace
}  // namespace qelora
