#pragma once

namespace qelora::randshake {

/// How strongly the shaker answers a tone that may be sweeping: the mean square in g² for a drive of 1 mV. A Kalman
/// filter for the answer and its slope, so that a clear tone is followed at once and through a resonance, while what is
/// measured in the noise is averaged.
class ToneAnswer {
 public:
  /// What may happen to the answer while time passes.
  struct Motion {
    /// What is known of it: it changes by so many times.
    double factor = 1;
    /// By what share of the answer its slope may change in a second.
    double bend = 0;
  };
  struct Observation {
    double mean_square = 0;  ///< Of the tone and the noise around it, in g².
    double noise = 0;        ///< What the noise should give of that.
    int count = 1;           ///< Of how many measurements it is the mean.
    double drive_mv = 0;
  };

  void Pass(double seconds, const Motion& motion);
  void Observe(const Observation& observation);
  /// The amplifier may have been turned.
  void Doubt();

  /// Whether the tone has stood out of the noise.
  bool IsCertain() const;
  /// What to expect after so many seconds; before that, the most that is likely.
  double After(double seconds) const;

 private:
  double answer_ = 0;
  double slope_ = 0;
  // Their variances and covariance. At first nothing is known of the answer.
  double answer_variance_ = 1e18;
  double covariance_ = 0;
  double slope_variance_ = 0;
};

}  // namespace qelora::randshake
