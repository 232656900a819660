#pragma once

#include <span>
#include <vector>

#include "analysis/bands/analyser/band_average.h"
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

  bool operator==(const SpectrumPlan&) const = default;
};

/// A power for each band.
struct BandPowers {
  /// NaN where the signal has had a gap.
  std::vector<float> present = {};
  /// Those bands have their last power here: it tells how much is missing.
  std::vector<float> latest = {};
};

/// The averaged power of one channel in each band, integrated or differentiated as the plan says.
class Spectrum {
 public:
  /// The bank is that of the plan's fraction and rate.
  Spectrum(const SpectrumPlan& plan, double averaging_s, analysis::BandBank bank);

  /// Takes one step of signal. True when that completes an average.
  bool Add(const analysis::DecadeBlocks& blocks);
  /// Of the last complete average.
  const BandPowers& Powers() const { return powers_; }
  analysis::Averager& averager() { return averager_; }

  // These never change, so any thread may ask.
  const SpectrumPlan& plan() const { return plan_; }
  const analysis::BandBank& bank() const { return bank_; }

 private:
  const SpectrumPlan plan_;
  const analysis::BandBank bank_;
  analysis::Averager averager_;
  float silence_;
  std::vector<float> factors_;
  std::vector<float> step_;
  analysis::BandAverage average_;
  BandPowers powers_;
};

}  // namespace qelora::octavespec
