#pragma once

#include <span>
#include <vector>

#include "analysis/bands/band_bank.h"
#include "analysis/common/averager.h"
#include "analysis/common/units.h"

namespace qelora::octavespec {

struct SpectrumPlan {
  analysis::BandFraction fraction = analysis::BandFraction::kThird;
  double rate_hz = 0;
  analysis::Integration integration = analysis::Integration::kNone;
  /// After the integration.
  analysis::Unit unit = {};
  analysis::Averaging averaging = analysis::Averaging::kLinear;
  double averaging_s = 1;

  bool operator==(const SpectrumPlan&) const = default;
};

/// The averaged power of one channel in each band, integrated or differentiated as the plan says.
class Spectrum {
 public:
  /// The bank is that of the plan's fraction and rate.
  Spectrum(const SpectrumPlan& plan, analysis::BandBank bank);

  /// Takes one step of signal. True when that completes an average.
  bool Add(const analysis::DecadeBlocks& blocks);
  std::span<const float> Powers() const { return average_; }
  /// Begins a linear average anew. An exponential one goes on, or it would have to rise from zero again.
  void RestartPeriod();

  // These never change, so any thread may ask.
  const SpectrumPlan& plan() const { return plan_; }
  const analysis::BandBank& bank() const { return bank_; }
  double PeriodSeconds() const { return averager_.PeriodSeconds(); }

 private:
  const SpectrumPlan plan_;
  const analysis::BandBank bank_;
  analysis::Averager averager_;
  float silence_;
  std::vector<float> factors_;
  std::vector<float> step_;
  std::vector<float> average_;
};

}  // namespace qelora::octavespec
