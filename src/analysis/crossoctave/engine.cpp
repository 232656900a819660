#include "analysis/crossoctave/engine.h"

#include "dsp/arithmetic.h"

namespace qelora::crossoctave {
namespace {

using analysis::CrossBands;

constexpr std::vector<float> CrossBands::*kPowers[] = {&CrossBands::magnitude, &CrossBands::first, &CrossBands::second,
                                                       &CrossBands::real, &CrossBands::imaginary};

}  // namespace

Engine::Engine(analysis::BandBank bank, analysis::Integration integration, const analysis::Averager& averager)
    : bank_(std::move(bank)),
      averager_(averager),
      weights_(analysis::PowerFactors(bank_.Frequencies(), Derivatives(integration))),
      step_(bank_.Count()),
      averages_(std::size(kPowers), analysis::BandAverage(bank_.Count())),
      average_(bank_.Count()) {}

bool Engine::ProcessCrossStep(const analysis::DecadeBlocks& first, const analysis::DecadeBlocks& second) {
  bank_.Measure(first, second, step_);
  const analysis::AveragingStep averaging = averager_.Next();
  for (std::size_t i = 0; i < averages_.size(); ++i) {
    const auto quantity = kPowers[i];
    dsp::Multiply(step_.*quantity, weights_);
    averages_[i].Add(averaging, step_.*quantity);
    if (averaging.completes) average_.*quantity = averages_[i].Values();
  }
  return averaging.completes;
}

}  // namespace qelora::crossoctave
