#pragma once

#include <optional>
#include <span>
#include <vector>

#include "automation/Filtration/stages.h"
#include "dsp/iir/band.h"
#include "dsp/iir/calculus.h"
#include "dsp/iir/envelope.h"
#include "dsp/iir/onset.h"

namespace qelora::filtration {

/// All that a chain is made from.
struct Design {
  bool operator==(const Design&) const = default;

  Stages stages;
  double rate_hz = 0;
  UnitClass unit_class = UnitClass::kPlain;
};

/// The filters of one channel, in this order: the passes, differentiation or integration, the weighting, the envelope
/// and the octave band. A stage that cannot be designed at the rate is left out.
class Chain {
 public:
  explicit Chain(const Design& design);
  /// The filters point at the rate.
  Chain(const Chain&) = delete;
  Chain& operator=(const Chain&) = delete;

  const Design& design() const { return design_; }
  /// The design's stages, with those switched off that are left out.
  Stages RunningStages() const;
  /// 0 for a pass that does not run.
  int LowPassOrder() const;
  int HighPassOrder() const;

  /// Filters the next block in place, at first from rest.
  void Process(std::span<double> samples);

  /// The same for a signal with breaks: the samples that still show the last one are NaN.
  void ProcessSettled(std::span<double> samples);
  /// The next block follows a break.
  void Restart() { has_break_ = true; }

 private:
  void DesignPasses();
  void DesignCalculus();
  int OrderOf(const dsp::CIirFiltrInternalDouble& pass) const;
  void BeginAt(double level);
  /// For how many samples the chain shows a break.
  std::size_t Memory() const;

  const Design design_;
  /// With one edge it is a single pass.
  dsp::CIirFiltrBandDouble passes_;
  dsp::CIirFiltrSimpleDouble derivative_;
  dsp::CIirFiltrSmartIntDouble integrator_;
  dsp::CIirFiltrEnvelopeDouble envelope_;
  dsp::CIirFreqCorrectionDouble weighting_;
  dsp::CIirOctaveDouble octave_;

  bool has_break_ = true;
  /// Found with the first block.
  std::optional<std::size_t> memory_;
  dsp::Onset onset_{0};
};

inline constexpr std::size_t kResponsePoints = 16'384;

/// The gain in dB, from 0 Hz to just below half the rate and not below -140: the spectrum of the answer to an impulse.
/// Integration is shown without a unit's factor.
std::vector<float> MeasureResponse(const Stages& stages, double rate_hz);

}  // namespace qelora::filtration
