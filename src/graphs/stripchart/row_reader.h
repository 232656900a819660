#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "frame/block_forecast.h"
#include "frame/dataport_thread.h"
#include "graphs/stripchart/channel_clocks.h"
#include "graphs/stripchart/recorder.h"
#include "graphs/stripchart/settings.h"
#include "server/dataport/channel_cursor.h"

namespace qelora::stripchart {

/// The thread that runs the recorder on the server's channels.
class RowReader : public frame::CCustomThreadDataport, private RowSignals {
 public:
  /// Gets a point of every row for each interval, on the reader's thread.
  using Handler = std::function<void(IntervalPoints)>;

  RowReader(dataport::CDataportCtrl& port, Handler handler);
  ~RowReader() override { Stop(); }

  /// Starts to record. The running intervals go on if the measurement is the same as before.
  void Start(const Settings& settings, const frame::ChannelList& channels);
  /// The next `Start` begins new intervals in any case.
  void ForgetIntervals();
  /// What still waits for a late row, once its samples will not be read.
  void HandOverRest();
  /// Before a `Start`: what waits and can't be measured again, if that begins another measurement.
  void HandOverLost(const Settings& settings, const frame::ChannelList& channels);
  void SetTime(double time_s) override;

 private:
  Next RunPass() override;
  /// A seek moves the channels before its event arrives, and the time that it skips must not be recorded as gaps. The
  /// event itself can come long after it.
  void FollowServerTime();
  void LookAtScales();
  /// Whether a row's channel has got another scale. It is recorded from there on as soon as the window has followed.
  bool AwaitsNewPlan();
  void GoOnFrom(double time_s);
  std::optional<double> LiveStart() const { return is_for_record_ ? std::nullopt : std::optional(0.0); }
  void NoteRecorded(double time_s);
  void HandOver(IntervalPoints points);

  void FollowClock(const dataport::ChannelCursor& channel, double newest_s);
  /// By how much the row's channel counts its time ahead of the server's.
  double ClockAhead(int row) const;
  /// Of the row's channel in `scaled_s_`.
  std::map<std::int32_t, double>::iterator ScaledTime(int row);

  std::optional<double> NewestTime(int row) override;
  double OriginTime(int row) override;
  double ClockLoss(int row) override;
  double ServerTime() override { return port().WorkingTime(); }
  Read ReadBlock(int row, int decade, std::int64_t& end, std::span<float> block) override;

  const Handler handler_;
  RecordingPlan plan_;
  double time_zero_s_ = 0;
  bool is_for_record_ = false;               ///< Whether a record played at the last `Start`.
  bool awaits_playback_ = false;             ///< Of a record that has begun anew there are no points yet.
  double server_time_s_ = 0;                 ///< At the last look.
  std::optional<double> recorded_s_;         ///< Up to where there are points since the server's time last went back.
  double rescaled_s_ = 0;                    ///< Where a row's channel first got another scale than `plan_` said.
  bool is_rescaled_ = false;                 ///< Since the last `Start`.
  std::map<std::int32_t, double> scaled_s_;  ///< By channel number, where it got its present scale, in its own time.
  ChannelClocks clocks_;                     ///< Of the live channels.
  std::vector<RowPlan> met_;                 ///< The rows' plans for their channels as they were at the last look.
  std::vector<dataport::ChannelCursor> channels_;
  std::optional<Recorder> recorder_;
  Clock::time_point advanced_at_;                ///< When the recorder last did; its points' ages count to then.
  std::vector<frame::BlockForecast> forecasts_;  ///< By row.
};

}  // namespace qelora::stripchart
