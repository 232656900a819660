#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "graphs/stripchart/row_meter.h"

namespace qelora::stripchart {

struct RecordingPlan {
  std::vector<RowPlan> rows;
  double interval_s = 1;
  double reference_hz = 50;

  bool operator==(const RecordingPlan&) const = default;
};

/// The time between the ends of two blocks, for a channel that is slow enough: 0.1, 1 or 10 s.
double BlockSeconds(double interval_s);

/// The rows' signals, as the recorder sees them: all in the server's time.
class RowSignals {
 public:
  enum class Read { kDone, kHasGap, kNotYet, kLost };

  virtual ~RowSignals() = default;

  /// The time up to which the row's channel has samples; empty when it is out of service.
  virtual std::optional<double> NewestTime(int row) = 0;
  /// The time of its first sample.
  virtual double OriginTime(int row) = 0;
  /// How far its clock has fallen behind the server's, which does not make it late.
  virtual double ClockLoss(int row) = 0;
  /// The time that counts when no row's channel is in service, and at first when none has samples.
  virtual double ServerTime() = 0;
  /// The decade's block that ends at that sample boundary, which becomes the channel's own. In one with a gap NaN
  /// stands for what is missing.
  virtual Read ReadBlock(int row, int decade, std::int64_t& end, std::span<float> block) = 0;
};

/// A point of every row for one interval.
struct IntervalPoints {
  std::vector<float> values;
  /// How long ago that interval ended, by the newest row: the others may have been late.
  double age_s = 0;
};

/// Measures all rows, each in blocks of its own that overlap by half, and gives a point of every row for each interval.
class Recorder {
 public:
  /// A row that is so far behind the newest one is out of service, so that it cannot hold the others up.
  static constexpr double kLongestLagS = 30;

  /// The intervals count from the last whole second of the newest row, or of the server when no row has samples. If
  /// there are points up to `recorded_s` already, they go on from there, as far back as the rings hold the signals.
  Recorder(const RecordingPlan& plan, RowSignals& source, std::optional<double> recorded_s = {});
  Recorder(const Recorder&) = delete;

  /// Drops the running intervals, and counts new ones from that time.
  void StartAt(double time_s);
  /// Measures blocks that have become due. True when more are due at once.
  bool Advance();
  /// The oldest interval that every row has ended.
  std::optional<IntervalPoints> TakePoints();
  /// The oldest that any row has ended, when the others' will not be waited for. They have gaps.
  std::optional<IntervalPoints> TakeRest();
  /// The same before another recorder goes on from there, if the rings no longer hold the signals for it, or a row's
  /// channel has gone out of service since.
  std::optional<IntervalPoints> TakeLost();
  /// Where the intervals end whose points have been taken.
  double RecordedTime() const { return start_s_ + static_cast<double>(taken_points_) * interval_s_; }
  /// Where the row's next block ends.
  double NextEnd(int row) const { return NextEnd(rows_[row]); }

 private:
  struct Row {
    RowMeter meter;
    float rate_hz;
    double step_s;
    std::optional<double> newest_s = {};
    std::int64_t next_block = 1;
    std::int64_t next_point = 1;
    std::deque<float> points = {};
  };

  IntervalPoints TakeOldest();
  /// Asks for every row's time, and returns the latest.
  double LookAtTimes();
  /// From where on the rings hold the signals.
  double EarliestStart(double now_s) const;
  double NextEnd(const Row& row) const { return start_s_ + static_cast<double>(row.next_block) * row.step_s; }
  /// False when the row's next block is not due.
  bool Step(int index, double latest_s);
  bool Measure(int index);

  const double interval_s_;
  double held_s_ = kLongestLagS;  ///< What the rings surely hold.
  RowSignals& source_;
  std::map<float, PhaseReference> phase_references_;
  std::vector<Row> rows_;
  std::vector<float> samples_;
  double start_s_ = 0;
  double now_s_ = 0;        ///< The server's time at the last `Advance`.
  double latest_s_ = 0;     ///< The farthest that any row had come by then.
  double latest_at_s_ = 0;  ///< The server's time when it came there.
  std::int64_t taken_points_ = 0;
};

}  // namespace qelora::stripchart
