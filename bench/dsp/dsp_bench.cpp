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
#include "dsp/iir/sections.h"
#include "dsp/power.h"
#include "dsp/srs.h"
#include "dsp/statistics.h"
#include "dsp/wavelet/packets.h"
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

double ChannelsTogetherOverOneByOne() {
  const std::vector<float> noise = test::GaussianNoise(2500);
  std::vector filters(16, Cascade(std::vector(3, LowPassSection(0.2, kButterworthQ))));
  std::vector blocks(filters.size(), std::vector<double>(noise.begin(), noise.end()));
  std::vector<Cascade::Channel> channels;
  for (std::size_t i = 0; i < filters.size(); ++i) channels.push_back({&filters[i], blocks[i]});
  return bench::Ratio([&] { Cascade::ProcessTogether(channels); },
                      [&] {
                        for (const auto& [filter, samples] : channels) filter->Process(samples, samples);
                      });
}

/// The record has 100,000 samples; those that `start` does not give are zeros.
double ShockSpectrumOverOneByOne(const std::vector<float>& start) {
  std::vector<double> record(100'000);
  Convert(start, record);
  Srs srs(25'000, 2, 6250, 0.05);
  return bench::Ratio([&] { srs.Compute(record); },
                      [&] {
                        for (const double hz : srs.frequencies()) {
                          benchmark::DoNotOptimize(MinMax(srs.filter(record, hz, 0.05)));
                        }
                      });
}

double WaveletStreamLoad() {
  constexpr int kCoif5 = 22;
  constexpr double kRateHz = 250'000;
  CTimePacketWaveletview stream;
  stream.SetParams(kCoif5, CTimePacketWaveletview::kMostLevels, false, 1);
  const std::vector<float> block = test::GaussianNoise(stream.NodeLength(0));
  return bench::Seconds([&] { stream.Transform(block); }) * kRateHz / block.size();
}

const bench::SpeedTarget kDecimation("dsp: decimation by 10 with 173 taps / memcpy", 15, DecimationOverCopy);
const bench::SpeedTarget kLongSpectrum("dsp: 262,144 samples to decibels / bare transform", 2,
                                       [] { return SpectrumOverTransform(262'144); });
const bench::SpeedTarget kRoundSpectrum("dsp: 100,000 samples to decibels / bare transform", 2,
                                        [] { return SpectrumOverTransform(100'000); });
const bench::SpeedTarget kVibrationChain("dsp: vibration filters of 264 channels at 25 kHz, cores", 0.5,
                                         VibrationChainLoad);
const bench::SpeedTarget kLanes("dsp: 16 channels through 3 sections together / one by one", 1.0 / 3,
                                ChannelsTogetherOverOneByOne);
const bench::SpeedTarget kShockOfNoise("dsp: shock spectrum of noise / its oscillators one by one", 0.06,
                                       [] { return ShockSpectrumOverOneByOne(test::GaussianNoise(100'000)); });
const bench::SpeedTarget kShockOfPulse("dsp: shock spectrum of a pulse and zeros / its oscillators one by one", 0.06,
                                       [] { return ShockSpectrumOverOneByOne(test::SineBlock(250, 1.0 / 500, 10)); });
const bench::SpeedTarget kWavelets("dsp: wavelet packets, coif5 at depth 13 and 250 kHz, cores", 0.025,
                                   WaveletStreamLoad);

}  // namespace
}  // namespace qelora::dsp
