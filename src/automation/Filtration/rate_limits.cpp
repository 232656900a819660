#include "automation/Filtration/rate_limits.h"

#include <algorithm>
#include <limits>

#include "dsp/iir/butterworth.h"

namespace qelora::filtration {
namespace {

constexpr double kLeastHz = std::numeric_limits<double>::min();
constexpr double kMostHz = std::numeric_limits<double>::max();

double SnapCentre(double rate_hz, dsp::OctaveFraction fraction, double centre_hz) {
  dsp::CIirOctaveDouble band;
  band.SetSampleFreq(&rate_hz);
  return band.SnapCentre(fraction, centre_hz);
}

}  // namespace

CutoffRange CutoffsAt(double rate_hz) {
  rate_hz = IsSlow(rate_hz) ? 1 : rate_hz;
  dsp::CIirFiltrInternalDouble pass;
  pass.SetSampleFreq(&rate_hz);
  return {pass.ClampFrequency(kLeastHz), pass.ClampFrequency(kMostHz)};
}

std::vector<double> OctaveCentresAt(double rate_hz, dsp::OctaveFraction fraction) {
  const double lowest_hz = SnapCentre(rate_hz, fraction, kLeastHz), highest_hz = SnapCentre(rate_hz, fraction, kMostHz);
  std::vector<double> centres = dsp::NominalCentresHz(fraction);
  std::erase_if(centres, [&](double centre_hz) { return centre_hz < lowest_hz || centre_hz > highest_hz; });
  return centres;
}

void FitToRate(Stages& stages, double rate_hz) {
  if (IsSlow(rate_hz)) return;
  const CutoffRange range = CutoffsAt(rate_hz);
  const auto fit = [&](double& cutoff_hz) {
    if (cutoff_hz > 0) cutoff_hz = static_cast<float>(std::clamp(cutoff_hz, range.lowest_hz, range.highest_hz));
  };
  if (stages.low_pass_on) fit(stages.low_pass_hz);
  if (stages.high_pass_on) fit(stages.high_pass_hz);
  if (stages.envelope_on && stages.envelope_time_s > 0) {
    stages.envelope_time_s =
        static_cast<float>(std::clamp(stages.envelope_time_s, 1 / range.highest_hz, 1 / range.lowest_hz));
  }
  const double centre_hz = stages.octave_on ? SnapCentre(rate_hz, stages.octave_fraction, stages.octave_centre_hz) : 0;
  if (centre_hz > 0) stages.octave_centre_hz = centre_hz;
}

}  // namespace qelora::filtration
