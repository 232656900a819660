#pragma once

#include <vector>

#include "dsp/iir/filter.h"

namespace qelora::dsp {

/// The numbers are stored in settings.
enum class OctaveFraction { kOctave = 0, kThirdOctave = 1 };

/// All nominal centres of the bands, rising; none for an unknown fraction.
std::vector<double> NominalCentresHz(OctaveFraction fraction);

/// An octave or third-octave band: an elliptic low-pass at its upper edge and a high-pass at its
/// lower edge, each of eighth order with 0.1 dB of ripple and 70 dB (third: 80 dB) of attenuation.
class CIirOctaveDouble final : public CCustomIirFiltrDouble {
 public:
  /// Designs the band around SnapCentre(fraction, centre_hz). ReCreate() snaps again.
  bool SetFraction(OctaveFraction fraction, double centre_hz);

  /// The highest nominal centre that is not above `centre_hz` and that the present rate allows, or
  /// else the lowest that it allows. Zero when there is none, for an unknown fraction, and for a
  /// frequency that is not above zero.
  double SnapCentre(OctaveFraction fraction, double centre_hz) const;

  /// The nominal centre in use, in Hz.
  double centre() const { return centre_hz_; }
  OctaveFraction fraction() const { return fraction_; }

 private:
  std::vector<Biquad> DesignSections() override;

  double centre_hz_ = 0;
  OctaveFraction fraction_ = OctaveFraction::kOctave;
};

}  // namespace qelora::dsp
