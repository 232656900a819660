#pragma once

#include <vector>

#include "analysis/bands/analyser/band_average.h"
#include "analysis/bands/band_bank.h"
#include "analysis/common/averager.h"

namespace qelora::crossoctave {

/// Filters both channels into bands, weights the products and averages them.
class Engine {
 public:
  Engine(analysis::BandBank bank, analysis::Integration integration, const analysis::Averager& averager);

  analysis::Averager& averager() { return averager_; }

  /// Takes one step of both channels. True when `average` is complete.
  bool ProcessCrossStep(const analysis::DecadeBlocks& first, const analysis::DecadeBlocks& second);
  /// NaN in the bands whose signal has had a gap.
  const analysis::CrossBands& average() const { return average_; }

 private:
  analysis::BandBank bank_;
  analysis::Averager averager_;
  std::vector<float> weights_;
  analysis::CrossBands step_;
  std::vector<analysis::BandAverage> averages_;  ///< One for each of the quantities.
  analysis::CrossBands average_;
};

}  // namespace qelora::crossoctave
