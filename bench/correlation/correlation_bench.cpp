#include "analysis/crosslag/correlator.h"
#include "analysis/crosslag/settings.h"
#include "analysis/crossspec/settings.h"
#include "analysis/syncaverage/settings.h"
#include "support/running.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

using bench::Running;
using bench::SpeedTarget;

double AccumulationLoad(double rate_hz, double shaft_hz, bool with_windows) {
  const test::RigModule machine{
      .rate_hz = rate_hz,
      .inputs = {test::Sum({test::Sine(shaft_hz, 1), test::Noise(0.3, 7)}), test::Square(shaft_hz, 1)}};
  const auto set_up = [with_windows](syncaverage::Settings& s) {
    s.channels[syncaverage::kReference] = 1;
    s.spectrum = s.spectrogram = s.spectrogram_3d = s.polar = s.wheel = s.sections = s.speed_graph = with_windows;
  };
  return Running<syncaverage::Settings>("syncaverage", machine, 4, set_up).Load();
}

const SpeedTarget kShaftLoad("syncaverage: defaults and a 25 Hz reference, % of a core", 2,
                             [] { return AccumulationLoad(25'000, 25, false); });
const SpeedTarget kFastShaftLoad("syncaverage: 250 kHz, a 500 Hz reference and all windows, % of a core", 4,
                                 [] { return AccumulationLoad(250'000, 500, true); });

const SpeedTarget kCrossSpectrumLoad("crossspec: defaults, % of a core", 2,
                                     [] { return Running<crossspec::Settings>("crossspec", 25'000, 1).Load(); });

const SpeedTarget kCorrelationLoad("crosslag: defaults, % of a core", 2,
                                   [] { return Running<crosslag::Settings>("crosslag", 25'000, 1).Load(); });
const SpeedTarget kCorrelationMemory("crosslag: defaults, MB resident", 100,
                                     [] { return Running<crosslag::Settings>("crosslag", 25'000, 3).Megabytes(); });

const SpeedTarget kLongEstimate("crosslag: an estimate of 524,288 / its three bare transforms", 2, [] {
  const std::vector<float> block = test::GaussianNoise(crosslag::kLongestBlock);
  crosslag::Correlator correlator({.length = crosslag::kLongestBlock});
  dsp::RealFft first(block.size()), second(block.size());
  dsp::ComplexFft product(block.size());
  return bench::Ratio([&] { correlator.Add(block, block); },
                      [&] {
                        first.Forward();
                        second.Forward();
                        product.Inverse();
                      });
});

// The engine alone shows that it keeps up: a program that fell behind would also take less than a core.
const SpeedTarget kLongStep("crosslag: 524,288 with compensation and line filter, time of a step / its 0.1 s", 1, [] {
  const std::vector<float> noise = test::GaussianNoise(crosslag::kLongestBlock + 100);
  const std::span samples(noise);
  crosslag::Correlator correlator({.length = crosslag::kLongestBlock, .compensates_peak = true, .removes_lines = true});
  const auto step = [&] {
    correlator.Add(samples.last(crosslag::kLongestBlock), samples.first(crosslag::kLongestBlock));
    benchmark::DoNotOptimize(correlator.TakeAverage());
  };
  return bench::Seconds(step) / 0.1;
});
const SpeedTarget kLongLoad("crosslag: the same in the program, % of a core", 100, [] {
  const auto set_up = [](crosslag::Settings& s) {
    s.length = crosslag::kLongestBlock;
    s.averaging_s = 0.1;
    s.compensation = s.line_filter = true;
  };
  return Running<crosslag::Settings>("crosslag", 250'000, 1, set_up).Load();
});

}  // namespace
}  // namespace qelora
