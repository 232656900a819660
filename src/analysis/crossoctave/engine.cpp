#include "analysis/crossoctave/engine.h"

#include "dsp/arithmetic.h"

namespace qelora::crossoctave {
namespace {

using analysis::CrossBands;
using analysis::Integration;

/// A derivative multiplies the powers by ω, not by ω², as the unit "мВ*мВ/с" says.
std::vector<float> BuildBandWeights(std::span<const double> frequencies_hz, Integration integration) {
  return analysis::AngularFactors(frequencies_hz, Derivatives(integration));
}

}  // namespace

Engine::Engine(analysis::BandBank bank, Integration integration, const analysis::Averager& averager)
    : bank_(std::move(bank)),
      averager_(averager),
      weights_(BuildBandWeights(bank_.Frequencies(), integration)),
      step_(bank_.Count()),
      average_(bank_.Count()) {}

bool Engine::ProcessCrossStep(const analysis::DecadeBlocks& first, const analysis::DecadeBlocks& second) {
  if (!bank_.Measure(first, second, step_)) return false;
  const analysis::AveragingStep averaging = averager_.Next();
  for (const auto quantity :
       {&CrossBands::magnitude, &CrossBands::first, &CrossBands::second, &CrossBands::real, &CrossBands::imaginary}) {
    dsp::Multiply(step_.*quantity, weights_);
    averaging.Apply(average_.*quantity, step_.*quantity);
  }
  return averaging.completes;
}

}  // namespace qelora::crossoctave
