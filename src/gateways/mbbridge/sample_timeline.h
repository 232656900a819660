#pragma once

#include <cstdint>
#include <deque>
#include <limits>
#include <optional>
#include <vector>

#include "gateways/mbbridge/channel_exchange.h"
#include "server/dataport/dataport.h"

namespace qelora::mbbridge {

/// One moment by both clocks.
struct ServerTime {
  double Of(Time moment) const { return now_s - std::chrono::duration<double>(steady_now - moment).count(); }

  double zero_s = 0;  ///< Since 1970.
  double now_s = 0;   ///< Since that zero.
  Time steady_now = {};
};

/// Samples without a longer gap among them.
struct PlacedSamples {
  double end_s = 0;
  std::vector<float> samples;
};

/// Decides where the samples of one channel lie on the server's time axis. Nobody else does.
///
/// A sensor with a memory gives its samples without a break, however late it is asked, so each follows the last. Only
/// what went with a lost reply is missing. How much that is shows in the next read that leaves nothing behind in the
/// sensor, since its samples end when it was asked. Until then they wait.
class SampleTimeline {
 public:
  /// A channel that `follows_server_clock` gains or loses samples while it is more than a second off, unless its sensor
  /// tells the time.
  SampleTimeline(float rate_hz, bool follows_server_clock);

  /// Takes what a channel has given, and returns the samples that have found their place, of a long backlog a part.
  /// They are valid until the next call.
  std::span<const PlacedSamples> Place(const SampleBatch& batch, ServerTime server);

  /// Whether the sensor has told the time, by a name that time zero then had.
  bool IsToldTime() const { return is_told_time_; }

 private:
  /// A reply got lost of which nobody knows how many samples it had.
  struct Loss {
    std::size_t index = 0;  ///< Of the sample behind it.
    double asked_s = 0;
  };

  /// How long after their samples' end some reads came that left nothing behind. These times are up to a sample apart.
  struct Lags {
    void Note(double lag_s);
    void Shift(double by_s);
    /// A late request may have made the least too small, but nothing makes the longest too long.
    double Middle(float rate_hz) const;

    double least_s = 0;
    double most_s = 0;
  };

  /// The samples behind a gap of unknown length, or the first ones.
  struct Waiting {
    bool is_after_pause = false;  ///< The sensor may have run over, or is new.
    std::vector<float> samples = {};
    std::vector<Loss> losses = {};
    std::size_t block = 0;                                              ///< Samples that a reply has while more wait.
    double earliest_start_s = std::numeric_limits<double>::infinity();  ///< By any read.
    std::optional<Lags> starts = {};                                    ///< By those that left nothing behind.
    double shown_s = 0;                                                 ///< When the first did.
    bool is_told = false;                                               ///< The start is by the sensor's own clock.
  };

  /// The lags while nothing is missing, which change as the sensor's clock drifts.
  class UsualLag {
   public:
    void Note(double time_s, double lag_s, float rate_hz);
    void Shift(double by_s);
    /// To be called with those since the sensor has begun anew.
    void BeginAnew(Lags lags) { earlier_ = recent_ = lags; }
    Lags OfLate() const;
    /// Their middle if the sensor had never begun anew.
    double Steady() const { return steady_s_; }

   private:
    double since_s_ = 0;
    Lags earlier_;
    Lags recent_;
    double steady_s_ = 0;
  };

  void TakeRead(const SampleRead& read, std::span<const float> samples, ServerTime server);
  void TakeValue(double asked_s, float value);
  void TakeKnownLoss(double asked_s, std::size_t samples);
  void TakeBlock(double asked_s, SampleRead::Kind kind, std::span<const float> samples);
  bool IsCutShort(double asked_s, std::size_t samples) const;
  bool IsStreamUpToDate(double received_s, std::size_t samples);
  /// Finds out whether a sensor makes more samples than its line can carry.
  void WatchBacklog(double pause_s, bool is_rest, std::size_t samples);
  void TakeMark(const SampleBatch::Mark& mark, ServerTime server);
  void TakeTelegram(ServerTime server);
  void FollowServerClock();

  /// Places the samples that have waited, if that can be done.
  void EndWaiting();
  std::int64_t CountMissing(const Waiting& waiting);
  /// Parts the samples where others are missing, of which there are so many. Returns how many are missing before those
  /// that are left.
  std::int64_t SpreadLosses(Waiting& waiting, std::int64_t missing) const;
  /// Whether that reply may have been the last before the sensor had none left, and so a short one.
  bool MayHaveBeenShort(const Waiting& waiting, const Loss& loss) const;
  void Append(std::span<const float> samples);
  void LeaveGap(std::int64_t samples);
  void EndPiece();
  void HandOver(double now_s);
  void MoveEndTo(double time_s);
  /// Of the samples that have been placed.
  double End() const { return *anchor_s_ + dataport::TimeOfSample(samples_since_anchor_, rate_hz_); }

  float rate_hz_;
  bool follows_server_clock_;
  std::size_t telegram_window_;

  std::optional<double> anchor_s_;
  std::int64_t samples_since_anchor_ = 0;
  std::deque<PlacedSamples> found_;    ///< Their place, and not been handed over yet.
  double handed_over_s_ = 0;           ///< When that was last done.
  std::vector<PlacedSamples> pieces_;  ///< Of this call.
  std::vector<float> placed_;          ///< The last piece, while it grows.
  std::optional<Waiting> waiting_;
  UsualLag usual_lag_;
  std::optional<double> lag_s_;  ///< By the last read of this call that left nothing behind.
  double last_read_s_ = -std::numeric_limits<double>::infinity();
  double stream_lag_s_ = 0;                                          ///< Against when it was last seen to catch up.
  double catching_up_s_ = -std::numeric_limits<double>::infinity();  ///< When that was.
  bool runs_over_ = false;
  double backlog_s_ = 0;           ///< For how long it has been read.
  std::int64_t backlog_read_ = 0;  ///< Samples, in that time.
  bool has_lost_value_ = false;
  bool is_told_time_ = false;
  bool has_marks_ = false;
  std::vector<std::int32_t> unscanned_;
};

}  // namespace qelora::mbbridge
