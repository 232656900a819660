#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace qelora::automation {

/// From one block's end to the next, in tenths of a second.
enum class Step { kTenth = 1, kFifth = 2, kSecond = 10, kTenSeconds = 100 };

/// The shortest of a tenth and a whole second that holds a sample at this rate, as far as one does.
Step StepFor(float rate_hz);

/// Cuts the server's time into blocks. They end on a grid of steps, and their lengths come from rounded sample
/// positions, so they join at any rate and never drift.
class BlockClock {
 public:
  /// The first block begins at the nearest tenth of a second or, with steps of seconds, at the next whole second.
  explicit BlockClock(Step step = Step::kTenth, double now_s = 0);

  Step step() const { return step_; }
  double StartTime() const { return static_cast<double>(start_) / kTicksPerSecond; }
  double EndTime() const { return static_cast<double>(end_) / kTicksPerSecond; }
  /// The samples that a channel of this rate has in the block.
  std::int64_t Count(float rate_hz) const;

  void Advance();
  /// Makes the block one step longer.
  void Lengthen() { end_ += static_cast<int>(step_); }
  /// For a reader that the ring has overtaken. Right at the ring's oldest end the next read would be overtaken too.
  void SkipHalfwayTo(double now_s);

  /// Whether a channel's time is so far before the block that it must have been set back. Blocks end up to half a
  /// sample ahead of the channel, which may be many seconds.
  bool IsFarAheadOf(double now_s, double rate_hz) const { return StartTime() - now_s > kFarS + 0.5 / rate_hz; }
  /// For each look of a reader that waits for the block: whether the channel's time was set back, so that it has to
  /// begin anew there. A publisher that writes its last samples anew takes it back for a moment only, and a module that
  /// starts has none yet.
  bool NoteSetBack(double now_s, double rate_hz);
  bool IsFarBehind(double now_s) const { return now_s - EndTime() > kFarS; }
  /// Whether the block is the one to go on with at a channel's present time.
  bool IsInStepWith(double now_s) const { return StartTime() <= now_s && !IsFarBehind(now_s); }

 private:
  static constexpr int kTicksPerSecond = 10;
  static constexpr double kFarS = 2;

  Step step_;
  std::int64_t start_;
  std::int64_t end_;
  std::optional<std::chrono::steady_clock::time_point> far_ahead_since_;
};

}  // namespace qelora::automation
