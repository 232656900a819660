#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "gateways/mbbridge/channel_exchange.h"
#include "server/dataport/dataport.h"

namespace qelora::mbbridge {

struct ServerTime {
  double zero_s = 0;  ///< Since 1970.
  double now_s = 0;   ///< Since that zero.
};

/// Puts the batches of one channel on the server's time axis. The first ends at the server's time, and each further one
/// follows the last, unless a time telegram or mark says where it belongs.
class BatchTimer {
 public:
  /// A sensor that `follows_server_clock` gains or loses samples while it is more than a second off.
  BatchTimer(float rate_hz, bool follows_server_clock);

  /// The time at which the batch ends; empty when it has no samples.
  std::optional<double> Place(SampleBatch& batch, ServerTime server);

 private:
  std::optional<double> EndByTelegram(const SampleBatch& batch, ServerTime server);
  std::optional<double> EndByMark(const SampleBatch& batch, ServerTime server) const;
  /// These rules are settled. They hold after a break and for a sensor that tells the time, too.
  void FollowServerClock(std::vector<float>& samples, double now_s);
  void RestartAt(double time_s);
  double OnSampleGrid(double time_s) const;
  double End() const { return *anchor_s_ + dataport::TimeOfSample(samples_since_anchor_, rate_hz_); }

  float rate_hz_;
  bool follows_server_clock_;
  std::size_t telegram_window_;
  std::vector<std::int32_t> unscanned_;
  std::optional<double> anchor_s_;
  std::int64_t samples_since_anchor_ = 0;
};

}  // namespace qelora::mbbridge
