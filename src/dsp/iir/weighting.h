#pragma once

#include <vector>

#include "dsp/iir/filter.h"

namespace qelora::dsp {

/// The numbers are stored in settings.
enum class WeightingKind {
  // Human response to vibration (ISO 8041, ISO 2631, ISO 5349).
  kWb = 0,
  kWc,
  kWd,
  kWe,
  kWf,
  kWh,
  kWj,
  kWk,
  kWm,
  // The band limiting of Wh, Wk and Wm alone.
  kFh,
  kFk,
  kFm,
  // Sound.
  kA,
  kB,
  kC,
  kD,
};

/// A standard frequency weighting.
class CIirFreqCorrectionDouble final : public CCustomIirFiltrDouble {
 public:
  /// Follows the standard's curve up to 0.4 of the rate within 0.3 dB. A corner that is not below the Nyquist frequency
  /// makes the design fail, unless it is a low-pass's, and so does an unknown kind.
  bool SetKind(WeightingKind kind);

  WeightingKind kind() const { return kind_; }

 private:
  std::vector<Biquad> DesignSections() override;

  WeightingKind kind_ = WeightingKind::kWb;
};

}  // namespace qelora::dsp
