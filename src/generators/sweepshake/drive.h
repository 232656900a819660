#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "generators/common/control/output.h"
#include "generators/sweepshake/references.h"

namespace qelora::sweepshake {

/// Keeps a sine of full amplitude queued; the attenuator sets its level. Ten times a second a block of half a second,
/// which glides to the wanted frequency, replaces the queue from a second ahead, without a jump of phase. So the table
/// trails what is queued by about 1.5 s, and each block carries the test's time, which tells where the table is. After
/// it comes a fade, which plays only when no further block does.
class SweepDrive {
 public:
  /// The output's rate is a whole multiple of the echo's.
  SweepDrive(shaker::Port& port, shaker::Output& output, double amplitude_mv);

  /// Writes a block if one is due, and returns the output's answer. The block ends at this frequency, and at that
  /// moment of the test.
  int Queue(double frequency_hz, double test_s);
  /// What the shaker got at that moment of the last few seconds; 0 before the first block.
  double FrequencyAt(double time_s) const;
  /// The test's time that the table had reached at such a moment.
  double TestTimeAt(double time_s) const;
  /// How long the queue and its fade would still play.
  double QueuedSeconds() const;

  References& references() { return references_; }

 private:
  /// A block by its first sample. Angles are radians, and counts are samples of the output.
  struct Glide {
    std::int64_t start = 0;
    double phase = 0;
    double step = 0;
    double step_change = 0;  ///< From each sample to the next.
    double test_s = 0;
    double test_s_change = 0;
  };

  /// Where the wave of that block stands at a sample; beyond its end it keeps its frequency.
  Glide Continued(const Glide& block, std::int64_t sample) const;
  Glide PlayingAt(double time_s) const;
  void Synthesise(const Glide& glide);

  shaker::Port& port_;
  shaker::Output& output_;
  const double amplitude_mv_;
  const double echo_rate_hz_;
  const std::size_t ratio_;
  References references_;

  /// The last blocks; the newest is at the back.
  std::deque<Glide> glides_{Glide()};
  double lead_s_ = 1;
  double last_write_s_ = 0;
  std::vector<float> reference_sine_;
  std::vector<float> reference_cosine_;
  std::vector<float> block_;
  std::vector<float> fade_;
};

}  // namespace qelora::sweepshake
