#include "simulator/signals.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::simulator {
namespace {

constexpr double kTwoPi = 2 * std::numbers::pi;
constexpr std::int64_t kRampPeriod = 32768;

/// The phase at a sample, from 0 up to the rate for a whole turn. In this unit it is exact for whole frequencies.
template <typename Wave>
double PhaseAt(const Wave& wave, double rate_hz, std::int64_t sample) {
  const auto phase = static_cast<double>(std::fmod(1.0L * sample * wave.hz + wave.degrees * rate_hz / 360, rate_hz));
  return phase < 0 ? phase + rate_hz : phase;
}

/// The SplitMix64 finaliser.
std::uint64_t Scramble(std::uint64_t bits) {
  bits = (bits ^ bits >> 30) * 0xBF58476D1CE4E5B9;
  bits = (bits ^ bits >> 27) * 0x94D049BB133111EB;
  return bits ^ bits >> 31;
}

/// Element `index` of a sequence of standard normal values, by the Box-Muller transform.
double Gaussian(std::uint64_t sequence, std::int64_t index) {
  constexpr std::uint64_t kGoldenGamma = 0x9E3779B97F4A7C15;
  const std::uint64_t bits = Scramble(sequence + kGoldenGamma * static_cast<std::uint64_t>(index));
  const float radius = (static_cast<float>(bits >> 32) + 1) * 0x1p-32f;
  const float turn = static_cast<float>(bits & 0xFFFFFFFF) * 0x1p-32f;
  return std::sqrt(-2 * std::log(radius)) * std::cos(static_cast<float>(kTwoPi) * turn);
}

/// Adds a term to the samples.
struct Adder {
  void operator()(const Sine& sine) const {
    const double angle = kTwoPi * PhaseAt(sine, context.rate_hz, first) / context.rate_hz;
    const double step = kTwoPi * std::fmod(sine.hz, context.rate_hz) / context.rate_hz;
    const double step_cos = std::cos(step);
    const double step_sin = std::sin(step);
    double x = sine.peak_v * std::cos(angle);
    double y = sine.peak_v * std::sin(angle);
    for (double& value : volts) {
      value += y;
      const double next_x = x * step_cos - y * step_sin;
      y = x * step_sin + y * step_cos;
      x = next_x;
    }
  }

  void operator()(const Square& square) const {
    const double step = std::fmod(square.hz, context.rate_hz);
    double phase = PhaseAt(square, context.rate_hz, first);
    for (double& value : volts) {
      value += phase < context.rate_hz / 2 ? square.peak_v : -square.peak_v;
      phase += step;
      if (phase >= context.rate_hz) phase -= context.rate_hz;
    }
  }

  void operator()(const Noise& noise) const {
    const std::uint64_t sequence = Scramble(noise.seed + 1);
    std::int64_t index = first - std::llround(noise.delay_s * context.rate_hz);
    for (double& value : volts) value += noise.rms_v * Gaussian(sequence, index++);
  }

  void operator()(const Dc& dc) const {
    for (double& value : volts) value += dc.volts;
  }

  void operator()(const Ramp&) const {
    const double step_v = context.step_v;
    std::int64_t sample = first;
    for (double& value : volts) value += static_cast<int>(sample++ & (kRampPeriod - 1)) * step_v;
  }

  void operator()(const Loop& loop) const {
    const OutputLine& output = context.outputs[loop.output];
    const double frames_per_sample = context.dac_rate_hz / context.rate_hz;
    const double lag_frames = loop.delay_s * context.dac_rate_hz + context.dac_latency_frames;
    auto sample = static_cast<double>(first);
    for (double& value : volts) value += loop.gain * output.At(sample++ * frames_per_sample - lag_frames);
  }

  const SignalContext& context;
  std::int64_t first;
  std::span<double> volts;
};

}  // namespace

void RenderInput(const Input& input, const SignalContext& context, std::int64_t first, std::span<double> volts) {
  std::ranges::fill(volts, 0.0);
  for (const Term& term : input) std::visit(Adder{context, first, volts}, term);
}

}  // namespace qelora::simulator
