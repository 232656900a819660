#pragma once

#include <chrono>

namespace qelora::frame {

/// Foretells when a signal's next block may come, so that its reader need not poll until then. It goes only by what
/// the reader has seen: a block that had not come yet is followed by the next one no sooner than their ends lie apart.
class BlockForecast {
 public:
  using Clock = std::chrono::steady_clock;

  /// For each look at which the block that ends at `end_s` had not come. It does not come before the result.
  Clock::time_point NoteMissing(double end_s, Clock::time_point now = Clock::now()) {
    if (end_s != end_s_) {
      // After a pause several come at once, or the next one sooner than usual. A record that another computer plays may
      // run faster than the clock. And ends that lie too far apart are not those of neighbours: the signal's time has
      // been set.
      constexpr std::chrono::milliseconds kUsualDelay{30};
      constexpr double kLongestStepS = 10;
      const bool was_late = looked_ - kUsualDelay > due_;
      const double apart_s = end_s - end_s_;
      const bool is_next = apart_s > 0 && apart_s <= kLongestStepS;
      const std::chrono::duration<double> step(is_next ? apart_s : kLongestStepS);
      due_ = looked_ + std::chrono::duration_cast<Clock::duration>(step);
      const bool is_fast = std::chrono::duration<double>(now - awaited_since_ + kUsualDelay).count() < apart_s;
      earliest_ = is_next && !was_late && !is_fast ? due_ : now;
      awaited_since_ = now;
    }
    end_s_ = end_s;
    looked_ = now;
    return earliest_;
  }

 private:
  double end_s_ = 0;
  Clock::time_point awaited_since_;
  Clock::time_point looked_;    ///< When the block was last missing.
  Clock::time_point due_;       ///< When it should be there, if the signal runs on.
  Clock::time_point earliest_;  ///< When it may be there.
};

}  // namespace qelora::frame
