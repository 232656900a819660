#pragma once

#include "dsp/crossings.h"
#include "measurements/encoder_common/counting.h"
#include "measurements/encoder_common/own_levels.h"

namespace qelora::encoder {

/// Finds the pulses of an encoder's zero mark. Its levels need not be those of phase A, so they are taken from its own
/// signal. What swings less than a third as far as phase A, or is noise by the channel's own levels, is no pulse.
class ZeroMark {
 public:
  /// To be called before the samples of each block are taken, with the levels of phase A.
  void Begin(const Signals& block, const dsp::Extremes<float>& phase_a, bool continues);
  /// Whether a pulse begins with the next sample.
  bool Take(float sample) { return is_live_ && comparator_.Take(sample) == dsp::Edge::kRising; }

 private:
  OwnLevels levels_;
  bool is_live_ = false;
  float last_sample_ = 0;
  dsp::Comparator comparator_{{}, false};
};

}  // namespace qelora::encoder
