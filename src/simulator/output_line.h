#pragma once

#include <cstdint>
#include <vector>

namespace qelora::simulator {

/// The voltage at one DAC output, frame by frame: first queued, then played through the attenuator, then remembered
/// for the inputs that are looped to it.
class OutputLine {
 public:
  /// Remembers at least the last `frames` that were queued.
  explicit OutputLine(std::int64_t frames = 0);

  void Queue(double volts) { volts_[queued_++ & mask_] = volts; }
  /// Plays the queued frames before `end`.
  void Play(std::int64_t end, double attenuation);

  /// The voltage at a moment counted in frames, linear between them; 0 V where nothing was played.
  double At(double frame) const;
  /// The voltage of one frame.
  double Played(std::int64_t frame) const {
    const bool remembered = frame >= 0 && frame < played_ && frame >= queued_ - std::ssize(volts_);
    return remembered ? volts_[frame & mask_] : 0;
  }

 private:
  std::vector<double> volts_;
  std::int64_t mask_;
  std::int64_t queued_ = 0;
  std::int64_t played_ = 0;
};

}  // namespace qelora::simulator
