#include "automation/Filtration/chain.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <memory>
#include <utility>

#include "dsp/convert.h"
#include "dsp/fft.h"
#include "dsp/power.h"

namespace qelora::filtration {

using dsp::FilterType;

Chain::Chain(const Design& design) : design_(design) {
  const Stages& stages = design_.stages;
  const auto bind_rate = [this](auto&... filters) { (filters.SetSampleFreq(&design_.rate_hz), ...); };
  bind_rate(passes_, derivative_, integrator_, envelope_, weighting_, octave_);
  if (IsSlow(design_.rate_hz)) return;

  DesignPasses();
  DesignCalculus();
  if (stages.envelope_on) envelope_.SetTimeConstant(stages.envelope_time_s);
  if (stages.weighting_on) weighting_.SetKind(stages.weighting_kind);
  if (stages.octave_on) octave_.SetFraction(stages.octave_fraction, stages.octave_centre_hz);
}

void Chain::DesignPasses() {
  const Stages& stages = design_.stages;
  const double low_pass_hz = stages.low_pass_on ? stages.low_pass_hz : 0;
  const double high_pass_hz = stages.high_pass_on ? stages.high_pass_hz : 0;
  passes_.set_joins_narrow_pass(true);
  stages.IsBandPass() ? passes_.SetBand(high_pass_hz, low_pass_hz, FilterType::kBandPass)
                      : passes_.SetBand(low_pass_hz, high_pass_hz, FilterType::kBandStop);
}

void Chain::DesignCalculus() {
  using enum FilterType;
  // In the order of UnitClass.
  constexpr FilterType kOnce[] = {kSingleChain, kSingleChainOfMetres, kSingleChainOfG};
  constexpr FilterType kTwice[] = {kDoubleChain, kDoubleChainOfMetres, kDoubleChainOfG};
  const Mode mode = design_.stages.mode;
  const auto unit_class = static_cast<int>(design_.unit_class);
  if (mode == Mode::kDoubleDifferentiation) derivative_.Create(kSecondDerivative);
  if (mode == Mode::kDifferentiation) derivative_.Create(kFirstDerivative);
  if (mode == Mode::kIntegration) integrator_.SetMode(kOnce[unit_class]);
  if (mode == Mode::kDoubleIntegration) integrator_.SetMode(kTwice[unit_class]);
}

Stages Chain::RunningStages() const {
  Stages running = design_.stages;
  running.low_pass_on = LowPassOrder() > 0;
  running.high_pass_on = HighPassOrder() > 0;
  if (!derivative_.ready() && !integrator_.ready()) running.mode = Mode::kLinear;
  running.envelope_on = envelope_.ready() && envelope_.enabled();
  running.weighting_on = weighting_.ready();
  running.octave_on = octave_.ready();
  return running;
}

int Chain::OrderOf(const dsp::CIirFiltrInternalDouble& pass) const {
  if (!passes_.ready() || !pass.ready()) return 0;
  return passes_.joint_order() > 0 ? passes_.joint_order() : pass.order();
}

int Chain::LowPassOrder() const {
  return OrderOf(passes_.low_pass());
}

int Chain::HighPassOrder() const {
  return OrderOf(passes_.high_pass());
}

void Chain::Process(std::span<double> samples) {
  // A filter that is not ready leaves the samples alone.
  passes_.FilterInPlace(samples);
  derivative_.FilterInPlace(samples);
  integrator_.FilterInPlace(samples);
  weighting_.FilterInPlace(samples);
  if (envelope_.ready() && envelope_.enabled()) {
    for (double& sample : samples) sample *= sample;
    envelope_.FilterInPlace(samples);
  }
  octave_.FilterInPlace(samples);
}

void Chain::ProcessSettled(std::span<double> samples) {
  if (!memory_) memory_ = Memory();
  if (std::exchange(has_break_, false)) onset_ = dsp::Onset(*memory_);
  if (onset_.Prepare(samples, std::bind_front(&Chain::BeginAt, this))) Process(samples);
  std::ranges::fill(samples.first(onset_.Unsettled(*memory_, samples.size())),
                    std::numeric_limits<double>::quiet_NaN());
}

void Chain::BeginAt(double level) {
  level = weighting_.BeginAt(integrator_.BeginAt(derivative_.BeginAt(passes_.BeginAt(level))));
  if (envelope_.ready() && envelope_.enabled()) level = envelope_.BeginAt(level * level);
  octave_.BeginAt(level);
}

std::size_t Chain::Memory() const {
  const auto memory_of = [this](const Stages& stages, double share) {
    const auto chain = std::make_shared<Chain>(Design{stages, design_.rate_hz});
    return dsp::MemoryOf(
        [&](std::span<double> samples) {
          chain->Process(samples);
          // What is averaged under the root of an envelope are squares.
          if (stages.envelope_on) std::ranges::transform(samples, samples.begin(), [](double x) { return x * x; });
        },
        share);
  };
  Stages linear = RunningStages();
  const bool has_envelope = std::exchange(linear.envelope_on, 0);
  // A weighting may lower a tone by tens of decibels, and the end of a break less.
  const std::size_t memory = memory_of(linear, linear.weighting_on ? 0.001 : 0.01);
  if (!has_envelope) return memory;
  return memory + memory_of({.envelope_on = 1, .envelope_time_s = design_.stages.envelope_time_s}, 0.01);
}

std::vector<float> MeasureResponse(const Stages& stages, double rate_hz) {
  constexpr float kLeastPower = 1e-14f;
  constexpr double kNegligible = 1e-8;
  constexpr int kMostPieces = 256;
  Chain chain({stages, rate_hz});
  std::vector<double> piece(2 * kResponsePoints), answer(piece.size());
  piece[1] = 1;
  // The answer of a narrow band is longer than the transform. Laid over each other, its pieces have its spectrum.
  double rest = 1;
  for (int i = 0; i < kMostPieces && rest > kNegligible; ++i) {
    chain.Process(piece);
    std::ranges::transform(answer, piece, answer.begin(), std::plus());
    rest = 0;
    for (double& sample : piece) rest += std::abs(std::exchange(sample, 0));
  }
  dsp::RealFft fft(answer.size());
  dsp::Convert(answer, fft.Samples());
  std::vector<float> response(kResponsePoints);
  dsp::Power(fft.Forward(), response);
  dsp::PowerToDecibels(response, response, 1, kLeastPower);
  return response;
}

}  // namespace qelora::filtration
