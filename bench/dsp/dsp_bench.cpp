#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "dsp/arithmetic.h"
#include "dsp/convert.h"
#include "dsp/decimator.h"
#include "dsp/fft.h"
#include "dsp/iir/band.h"
#include "dsp/iir/calculus.h"
#include "dsp/power.h"
#include "dsp/statistics.h"
#include "dsp/window.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora::dsp {
namespace {

double DecimationOverCopy() {
  const std::vector<float> input = test::GaussianNoise(250'000);
  const std::vector<float> taps = test::GaussianNoise(173);
  std::vector<float> output(input.size());
  return bench::Ratio([&] { Decimate(input, taps, 10, output); },
                      [&] { std::memcpy(output.data(), input.data(), input.size() * sizeof(float)); });
}

/// All the steps of an analyser's block, over the transform among them.
double SpectrumOverTransform(std::size_t length) {
  const std::vector<float> block = test::GaussianNoise(length);
  const Window window(WindowKind::kHann, length);
  RealFft fft(length);
  std::vector<float> power(length / 2), average(length / 2), decibels(length / 2);
  return bench::Ratio(
      [&] {
        window.Apply(block, fft.Samples(), static_cast<float>(Mean(block)));
        Power(fft.Forward(), power);
        Accumulate(average, 0.8f, power, 0.2f);
        PowerToDecibels(average, decibels, 0.001, 1e-20f);
      },
      [&] { fft.Forward(); });
}

/// The share of a core that acceleration, velocity and displacement of 264 channels take in the costliest band.
double VibrationChainLoad() {
  const std::vector<float> second_of_signal = test::GaussianNoise(25'000);
  constexpr int kChannels = 264;
  const auto rate_hz = static_cast<double>(second_of_signal.size());
  std::array<CIirFiltrBandDouble, 3> bands;
  for (auto& band : bands) {
    band.SetSampleFreq(&rate_hz);
    band.SetBand(3, 10'000);
  }
  std::array<CIirFiltrSmartIntDouble, 2> integrators;
  for (auto& integrator : integrators) {
    integrator.SetSampleFreq(&rate_hz);
    integrator.SetMode(FilterType::kSingleChain);
  }
  std::vector<double> samples(second_of_signal.size());
  return kChannels * bench::Seconds([&] {
           Convert(second_of_signal, samples);
           for (std::size_t stage = 0; stage < bands.size(); ++stage) {
             if (stage > 0) integrators[stage - 1].FilterInPlace(samples);
             bands[stage].FilterInPlace(samples);
             benchmark::DoNotOptimize(MinMax(samples).Peak() + SumOfSquares(samples));
           }
         });
}

const bench::SpeedTarget kDecimation("dsp: decimation by 10 with 173 taps / memcpy", 15, DecimationOverCopy);
const bench::SpeedTarget kLongSpectrum("dsp: 262,144 samples to decibels / bare transform", 2,
                                       [] { return SpectrumOverTransform(262'144); });
const bench::SpeedTarget kRoundSpectrum("dsp: 100,000 samples to decibels / bare transform", 2,
                                        [] { return SpectrumOverTransform(100'000); });
const bench::SpeedTarget kVibrationChain("dsp: vibration filters of 264 channels at 25 kHz, cores", 0.5,
                                         VibrationChainLoad);

}  // namespace
}  // namespace qelora::dsp
