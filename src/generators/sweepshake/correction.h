#pragma once

/// By what factor one control cycle changes the attenuator.
namespace qelora::sweepshake {

struct LoopState {
  double measured_g;
  double required_g;
  double cycle_s;  ///< Since the cycle before.
  double attenuation;
  double drive_share;  ///< The drive's measured amplitude over that of its samples.
};

/// While the level is being reached: an even rise in dB, by up to `ramp_up` to the 1.5 each second, and from 60 % on a
/// glide towards the drive that would give 105 %.
double ApproachFactor(const LoopState& state, double ramp_up);

/// While the sweep advances: a share of the error, the smaller the higher `control` is and the shorter the cycle.
double TrackingFactor(const LoopState& state, double control);

}  // namespace qelora::sweepshake
