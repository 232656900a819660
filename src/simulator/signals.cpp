#include "simulator/signals.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

#include "simulator/burst.h"

namespace qelora::simulator {
namespace {

constexpr double kTwoPi = 2 * std::numbers::pi;
constexpr std::int64_t kRampPeriod = 32768;

/// The phase at a sample, from 0 up to the rate for a whole turn. In this unit it is exact for whole frequencies.
template <typename Wave>
double PhaseAt(const Wave& wave, double rate_hz, long double sample) {
  const auto phase = static_cast<double>(std::fmod(sample * wave.hz + wave.degrees * rate_hz / 360, rate_hz));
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

/// Adds a shape to samples that all lie in one burst.
struct Adder {
  void operator()(const Sine& sine) const {
    const double angle = kTwoPi * PhaseAt(sine, context.rate_hz, OwnTime()) / context.rate_hz;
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
    double phase = PhaseAt(square, context.rate_hz, OwnTime());
    for (double& value : volts) {
      value += phase < context.rate_hz / 2 ? square.peak_v : -square.peak_v;
      phase += step;
      if (phase >= context.rate_hz) phase -= context.rate_hz;
    }
  }

  void operator()(const Noise& noise) const {
    const std::uint64_t sequence = Scramble(noise.seed + 1);
    std::int64_t index = OwnSample() - std::llround(noise.delay_s * context.rate_hz);
    for (double& value : volts) value += noise.rms_v * Gaussian(sequence, index++);
  }

  void operator()(const Dc& dc) const {
    for (double& value : volts) value += dc.volts;
  }

  void operator()(const Ramp&) const {
    const double step_v = context.step_v;
    std::int64_t sample = OwnSample();
    for (double& value : volts) value += static_cast<int>(sample++ & (kRampPeriod - 1)) * step_v;
  }

  void operator()(const Recording& recording) const {
    const std::span<const float> values = *recording.volts;
    std::size_t index = recording.repeats ? OwnSample() % values.size() : OwnSample();
    for (double& value : volts) {
      if (recording.repeats && index == values.size()) index = 0;
      if (index >= values.size()) return;
      value += values[index++];
    }
  }

  void operator()(const Loop& loop) const {
    if (!response.empty()) {
      for (std::size_t index = 0; index < volts.size(); ++index) volts[index] += loop.gain * response[index];
      return;
    }
    const OutputLine& output = context.outputs[loop.source.number];
    const double frames_per_sample = context.DacFramesPerSample();
    const double lag_frames = loop.delay_s * context.dac_rate_hz + context.dac_latency_frames;
    auto sample = static_cast<double>(first);
    for (double& value : volts) value += loop.gain * output.At(sample++ * frames_per_sample - lag_frames);
  }

  /// Sample `first` as the term counts it, and its exact distance from the opening.
  std::int64_t OwnSample() const { return first - burst.first; }
  long double OwnTime() const { return static_cast<long double>(OwnSample()) + burst.lead; }

  const SignalContext& context;
  Burst burst;
  std::int64_t first;
  std::span<double> volts;
  std::span<const double> response;  ///< Of a loop's plant, beside `volts`.
};

constexpr std::int64_t kPieceSamples = 512;

/// For at most `kPieceSamples`.
void AddDecaying(const Shape& shape, double decay_s, Adder adder) {
  // Far below any converter's step, and far above the numbers on which a processor is slow.
  constexpr double kFaded = 1e-60;
  const double decay_samples = decay_s * adder.context.rate_hz;
  const double step = std::exp(-1 / decay_samples);
  double factor = std::exp(-static_cast<double>(adder.OwnTime()) / decay_samples);
  if (factor < kFaded) return;

  std::array<double, kPieceSamples> plain{};
  const std::span<double> volts = std::exchange(adder.volts, std::span(plain).first(adder.volts.size()));
  std::visit(adder, shape);
  for (std::size_t index = 0; index < volts.size() && factor >= kFaded; ++index, factor *= step) {
    volts[index] += factor * plain[index];
  }
}

void AddTerm(const Term& term, const SignalContext& context, std::int64_t first, std::span<double> volts,
             std::span<const double> response) {
  const std::int64_t end = first + std::ssize(volts);
  for (std::int64_t sample = first; sample < end;) {
    const Burst burst = term.gate ? BurstFrom(*term.gate, context.rate_hz, sample) : Burst();
    sample = std::max(sample, burst.first);
    if (sample >= end) return;
    const std::int64_t count = std::min({end, burst.end, term.decay_s ? sample + kPieceSamples : end}) - sample;
    const Adder adder{context, burst, sample, volts.subspan(sample - first, count),
                      response.empty() ? response : response.subspan(sample - first, count)};
    if (term.decay_s) {
      AddDecaying(term.shape, *term.decay_s, adder);
    } else {
      std::visit(adder, term.shape);
    }
    sample += count;
  }
}

}  // namespace

void RenderInput(const Input& input, const SignalContext& context, std::int64_t first, std::span<double> volts,
                 std::span<std::optional<Plant>> plants) {
  std::ranges::fill(volts, 0.0);
  for (std::size_t place = 0; place < input.size(); ++place) {
    const bool has_plant = place < plants.size() && plants[place];
    AddTerm(input[place], context, first, volts,
            has_plant ? plants[place]->Respond(context, first, volts.size()) : std::span<const double>());
  }
}

}  // namespace qelora::simulator
