#pragma once

#include <algorithm>

namespace qelora::frame {

/// Whether a reader's channel gives no signal. The server's list shifts all day, so a single look proves nothing.
class Absence {
 public:
  /// Takes what a poll has found. True when the channel is just back.
  bool Note(bool is_away) {
    const bool was_certain = IsCertain();
    polls_ = is_away ? std::min(polls_ + 1, kPollsUntilCertain) : 0;
    return was_certain && !is_away;
  }
  bool IsPossible() const { return polls_ > 0; }
  bool IsCertain() const { return polls_ == kPollsUntilCertain; }

 private:
  static constexpr int kPollsUntilCertain = 10;

  int polls_ = 0;
};

}  // namespace qelora::frame
