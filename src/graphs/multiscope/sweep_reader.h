#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "frame/aligned_read.h"
#include "frame/block_forecast.h"
#include "frame/dataport_thread.h"
#include "graphs/common/sweep.h"
#include "graphs/multiscope/sweep_plan.h"
#include "graphs/multiscope/trigger.h"
#include "server/dataport/channel_cursor.h"

namespace qelora::multiscope {

/// Reads one sweep in each update period, aligned on the trigger, or each new record of pulse channels.
class SweepReader : public frame::CCustomThreadDataport {
 public:
  /// Runs on the reader's thread. The traces have no names; that of a window that is left out is empty. Pulse records
  /// keep their own lengths.
  using Handler = std::function<void(graphs::Sweep)>;

  SweepReader(dataport::CDataportCtrl& port, Handler handler);
  ~SweepReader() override;

  /// Goes on by the new plan. With other sources, or when asked to, it starts anew at the next whole second. The newest
  /// pulse records come again, since the next may be long in coming.
  void Start(const SweepPlan& plan, bool anew);
  void SetTime(double end_s) override;
  /// In the unit of the trigger's channel. It does not wait for the reader.
  void SetLevel(float level) { level_ = level; }

 private:
  Next RunPass() override;
  void BeginAnew() override;
  /// False while the first channel has another rate than the plan, which the window is yet to renew.
  bool FollowChannels();
  /// Whether a window's channel is there, and of the first window's kind.
  bool IsRead(int window) const;
  /// How far all channels that are read have got; empty when there are none.
  std::optional<double> CommonTime() const;

  void ReadPulses();
  /// Returns a `ReadCode`.
  int RunCycle(std::int64_t end);
  /// Fills `searched_`. Returns a `ReadCode`.
  int ReadForTrigger(std::int64_t end);
  int ReadWindow(int window, std::int64_t end, std::span<float> samples);
  graphs::Sweep EmptySweep() const;

  const Handler handler_;
  SweepPlan plan_;
  /// The windows' channels.
  std::vector<dataport::ChannelCursor> cursors_;
  /// Of the first window's channel, as it was last listed: all are read at its moments.
  frame::SampleTimes lead_;
  std::atomic<float> level_ = 0;
  /// Where the next sweep ends, in full-rate samples of the first window; empty until the channels' time is known.
  std::optional<std::int64_t> next_end_;
  frame::BlockForecast forecast_;
  /// The time of the newest pulse record that has been shown.
  double pulse_time_s_ = 0;
  HoldOff hold_off_;
  std::vector<float> searched_;
};

}  // namespace qelora::multiscope
