#pragma once

#include <algorithm>

namespace qelora::shaker {

/// How strongly the preliminary pulses are played. While a test is paused its amplifier may be turned up, so the drive
/// that was right before may be far too strong. The pulses then begin weak, and each that tells too little has the next
/// one raised. What a knock has made too weak rises again in the same way.
class Approach {
 public:
  /// A pulse of the test's drive before the pause has this share of it.
  static constexpr float kFirstShare = 1.0f / 30;

  struct Heard {
    float gain;  ///< Of the pulse.
    float peak;
    float rest_peak;
    float due_peak;    ///< What preliminary pulses should reach.
    float usual_peak;  ///< What the pulse would have reached before the pause.
  };
  enum class Verdict {
    kTells,      ///< The pulse tells the level.
    kDoesNot,    ///< It was too weak for that, or so strong that it was a knock or has to be turned down.
    kIsMissing,  ///< It would have stood out far if the sensor were there.
  };

  /// No pulse has more than `most`.
  void Begin(float gain, float most) {
    gain_ = std::min(gain, most);
    most_ = most;
    has_arrived_ = gain_ == most_;
    is_lost_ = false;
  }
  /// Of the next pulse.
  float Gain() const { return gain_; }
  /// Else the next pulse waits for what the last one tells.
  bool HasArrived() const { return has_arrived_; }
  /// Whether the last pulse was missing. The amplifier may have been turned down so far that weak pulses never tell.
  bool IsLost() const { return is_lost_; }

  Verdict Hear(const Heard& pulse) {
    constexpr float kLeastAboveRest = 2;
    constexpr float kSurelyAboveRest = 10;
    constexpr float kLeastRaise = 1.5f;  // It gets on also where the noise is as strong as the pulses should be.
    has_arrived_ = is_lost_ = false;
    if (pulse.peak > 2 * pulse.due_peak) {
      gain_ = pulse.gain * pulse.due_peak / pulse.peak;
      return Verdict::kDoesNot;
    }
    if (pulse.gain >= most_ || pulse.peak - pulse.rest_peak > pulse.due_peak / 2) {
      has_arrived_ = true;
      return Verdict::kTells;
    }
    const float sure_peak = kSurelyAboveRest * pulse.rest_peak;
    const bool is_hidden = pulse.peak <= kLeastAboveRest * pulse.rest_peak;
    is_lost_ = is_hidden && pulse.usual_peak > sure_peak;
    if (is_lost_) return Verdict::kIsMissing;
    float raise = pulse.due_peak / (pulse.peak + pulse.rest_peak);
    if (is_hidden) raise = std::min(raise, sure_peak / pulse.usual_peak);
    gain_ = std::min(pulse.gain * std::max(raise, kLeastRaise), most_);
    return Verdict::kDoesNot;
  }

 private:
  float gain_ = 1;
  float most_ = 1;
  bool has_arrived_ = true;
  bool is_lost_ = false;
};

}  // namespace qelora::shaker
