#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "analysis/crosslag/correlator.h"
#include "frame/block_reader.h"

namespace qelora::crosslag {

/// A finished average.
struct Estimate {
  Correlation curves;
  /// Where its last block ends.
  double end_s = 0;
};

/// Keeps the last N samples of both channels, which may be more than the server's ring holds, and correlates them at
/// every step as long as they hold no gap. It runs on the reader's thread.
class Worker {
 public:
  Worker(dataport::CDataportCtrl& port, const CorrelationPlan& plan, int decade, double averaging_s);

  /// Each block holds at least the samples that are new since the one before.
  frame::ReadPlan ReadingOf(const std::array<std::int32_t, 2>& channels) const;
  /// Begins a new average with other stages, on the same histories: N and the rate must stay.
  void Replan(const CorrelationPlan& plan);
  std::optional<Estimate> Process(const frame::Block& block);
  /// Takes the histories anew from the rings with the next block.
  void Forget() { end_.reset(); }
  /// How long the histories take to fill; 0 when they are whole.
  double SecondsToFill() const { return static_cast<double>(histories_[0].size() - filled_) / plan_.rate_hz; }

 private:
  void BeginAverage();
  void Append(const frame::Block& block, std::size_t count);
  /// Fills the histories with what the rings hold up to the block's end.
  void Refill(const frame::Block& block);
  bool ReadFromRings(const frame::Block& block, std::size_t count);

  dataport::CDataportCtrl& port_;
  CorrelationPlan plan_;
  const int decade_;
  const double averaging_s_;
  std::optional<Correlator> correlator_;
  std::array<std::vector<float>, 2> histories_;
  /// How many of their last samples follow each other without a gap.
  std::size_t filled_ = 0;
  /// Where they end, in samples of the decade; empty after a gap.
  std::optional<std::int64_t> end_;
  double elapsed_s_ = 0;
};

}  // namespace qelora::crosslag
