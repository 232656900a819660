#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <vector>

#include "automation/common/source.h"
#include "frame/result_channel.h"

/// What lies between the server's rings and the blocks that are computed. A block may be longer than a ring, and the
/// second channel may come later than the first one's ring lasts.
namespace qelora::chanmath {

/// A channel's samples, kept from the moment they come until their block is computed.
class Backlog {
 public:
  void StartAt(std::int64_t sample);
  /// Takes what is new, and returns how many samples that was. Those that the ring has lost are NaN.
  std::size_t Collect(dataport::CDataportCtrl& port, const automation::Source& source);
  /// Hands over the `count` samples before `end`, and forgets all up to there.
  void Release(std::int64_t end, std::size_t count, std::vector<float>& block);

  std::size_t Size() const { return samples_.size(); }
  std::int64_t End() const { return end_; }

 private:
  std::int64_t end_ = 0;
  std::vector<float> samples_;
  std::vector<float> piece_;
};

/// Publishes blocks of any length. What is more than half a ring goes out only a little faster than its signal came in:
/// the readers of the published channel have no longer ring than we have.
class PacedOutput {
 public:
  void Add(std::int64_t end, std::vector<float> samples);
  /// Publishes what is due. `fresh` samples of the signal have come since the last call.
  void Continue(frame::ResultChannel& channel, float rate_hz, std::size_t fresh);
  void Clear() { blocks_.clear(); }
  bool IsEmpty() const { return blocks_.empty(); }

 private:
  using Clock = std::chrono::steady_clock;

  struct Block {
    std::int64_t end;
    std::vector<float> samples;
    std::size_t published = 0;
  };

  std::deque<Block> blocks_;
  /// So many samples may go out at once.
  double room_ = 0;
  Clock::time_point last_call_{};
};

}  // namespace qelora::chanmath
