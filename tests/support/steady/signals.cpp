#include "support/steady/signals.h"

#include <cmath>
#include <numbers>
#include <random>
#include <stdexcept>

#include "support/devices/devices.h"
#include "support/home.h"

namespace qelora::test {
namespace {

const std::vector<Signal> kFirst{
    {.name = "tone", .sines = {{1000, 1}, {2000, 0.05}}},
    {.name = "wheel", .squares = {{50, 2}}},
    {.name = "wheel's second phase", .squares = {{50, 2, 90}}},
    {.name = "wheel's mark", .squares = {{1, 2}}},
    {.name = "voltage", .dc_v = 0.5},
    {.name = "sensor", .sines = {{250, 1.385}}, .dc_v = 0.27157},
    {.name = "mains", .sines = {{50, 1}, {300, 0.5}}},
    {.name = "noise", .noise_v = 0.3},
    {.name = "vibration", .sines = {{80, 0.1}}, .unit = "g", .volts_per_unit = 0.1},
};
const std::vector<Signal> kSecond{
    {.name = "late tone", .sines = {{1000, 0.5, -30}}},
    {.name = "copy of the tone", .sines = {{1000, 1}, {2000, 0.05}}},
    {.name = "late noise", .noise_v = 0.3, .delay_samples = 10},
    {.name = "reference", .sines = {{250, 2.385}}, .dc_v = 1},
};

/// A second of white noise, over and over.
float NoiseSample(std::int64_t n) {
  static const std::vector<float> second = [] {
    std::mt19937 generator(1);
    std::normal_distribution<float> distribution;
    std::vector<float> samples(static_cast<std::size_t>(kRateHz));
    for (float& sample : samples) sample = distribution(generator);
    return samples;
  }();
  return second[n % second.size()];
}

RigModule Module(int type, const std::vector<Signal>& inputs) {
  RigModule module{.type = type, .serial = type, .rate_hz = kRateHz, .bits = 32};
  for (const Signal& input : inputs) {
    module.inputs << input.Terms();
    module.channels.push_back({.name = input.name, .unit = input.unit, .sensitivity = input.volts_per_unit});
  }
  return module;
}

}  // namespace

QString Signal::Terms() const {
  QStringList terms{Dc(dc_v)};
  for (const auto& [hz, peak_v, degrees] : sines) terms << Sine(hz, peak_v, degrees);
  for (const auto& [hz, peak_v, degrees] : squares) terms << Square(hz, peak_v, degrees);
  if (noise_v > 0) terms << Noise(noise_v, 1, delay_samples / kRateHz);
  return Sum(terms);
}

float Signal::Sample(std::int64_t n) const {
  const auto turns = [&](const Wave& wave) { return wave.hz * static_cast<double>(n) / kRateHz + wave.degrees / 360; };
  double volts = dc_v + noise_v * NoiseSample(n - delay_samples);
  for (const Wave& wave : sines) volts += wave.peak_v * std::sin(2 * std::numbers::pi * turns(wave));
  for (const Wave& wave : squares) volts += turns(wave) - std::floor(turns(wave)) < 0.5 ? wave.peak_v : -wave.peak_v;
  return static_cast<float>(volts / volts_per_unit);
}

const Signal& FindSignal(const QString& name) {
  for (const auto* module : {&kFirst, &kSecond}) {
    for (const Signal& each : *module) {
      if (name == each.name) return each;
    }
  }
  throw std::runtime_error("no signal " + name.toStdString());
}

RigModule FirstModule() {
  return Module(15, kFirst);
}

RigModule SecondModule() {
  RigModule module = Module(8, kSecond);
  module.dac_outputs = 1;
  module.trace = ScratchPath("second");
  return module;
}

void PutModulesInLine() {
  for (const RigModule& module : {FirstModule(), SecondModule()}) ShareStartSignal(module);
}

}  // namespace qelora::test
