#pragma once

#include <functional>
#include <vector>

#include "automation/chanmath/arithmetic.h"
#include "automation/chanmath/flow.h"
#include "automation/common/source.h"
#include "frame/absence.h"
#include "frame/block_forecast.h"
#include "frame/dataport_thread.h"
#include "frame/result_channel.h"

namespace qelora::chanmath {

/// Reads the two channels, combines them and publishes the result at the rate of the first.
class Worker : public frame::CCustomThreadDataport {
 public:
  /// `take_mean` gets the mean of every block, on the worker's thread.
  Worker(dataport::CDataportCtrl& port, std::function<void(float)> take_mean);
  ~Worker() override { Stop(); }

  /// Takes effect with the next block. The blocks go on joining, unless A or their step changes, or time has been set
  /// back. False when the rates of the channels lie too far apart: then there is no result.
  [[nodiscard]] bool Configure(const frame::ChannelList& channels, int channel_a, int channel_b, const Formula& formula,
                               const frame::ChannelDescription& result);
  /// See `frame::ResultChannel`.
  void KeepLiveDescription();
  /// For when a record begins or ends: begins anew at the channels' present time, unless it is there already.
  void Restart();
  void SetTime(double time_s) override;

 private:
  Next RunPass() override;
  bool HasSignal(automation::Source& source) const;
  void BeginAt(const automation::BlockClock& clock);
  double Now() const;
  bool IsDue() const;
  /// Leaves the result in `block_a_`.
  automation::Reading Compute();
  /// The signal of B at the moments of the samples of A.
  automation::Reading ReadB(double end_s, std::size_t count);

  const std::function<void(float)> take_mean_;
  frame::ResultChannel output_;
  automation::Source a_;
  automation::Source b_;
  /// Otherwise the channels are only marked as being in use.
  bool is_working_ = false;
  frame::Absence absence_;  ///< Of either signal; the result is NaN then.
  Formula formula_;
  automation::BlockClock clock_;
  frame::BlockForecast forecast_;
  Backlog backlog_a_;
  PacedOutput results_;
  std::vector<float> block_a_;
  std::vector<float> block_b_;
};

}  // namespace qelora::chanmath
