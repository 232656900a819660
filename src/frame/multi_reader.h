#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "frame/block_forecast.h"
#include "frame/dataport_thread.h"

namespace qelora::frame {

struct ChannelRecord {
  int channel = -1;  ///< index in the server's list; -1 when it has none
  dataport::ChannelCursor cursor;
  bool used = false;       ///< It tracks a channel.
  bool enabled = false;    ///< It is to be read.
  bool valid = false;      ///< Its channel is in the list, and neither switched off nor gone.
  bool slow = false;       ///< Its channel is sampled below 100 Hz, and read on the second time base.
  bool slow_read = false;  ///< A slow record is read only while the handler keeps this set.
  int decade = 0;
  int result = 0;  ///< of the last read: 0, 1 for a NaN, or negative for a refusal
  std::vector<float> buffer;
  double block_time_s = 0;  ///< the end of the block in `buffer`, in the channel's own time

  bool IsActive() const { return used && enabled && valid; }
};

/// Reads many channels, each at its own rate, and keeps track of them across changes of the server's list. Slow
/// channels have a time base of their own, so that they never hold the fast ones back.
///
/// Set up the records, then call `SyncTime` and `Resume`.
class CThreadDataportmulti : public CCustomThreadDataport {
 public:
  /// Runs on the reader's thread for every active record whose time base is due: also when its block was lost, and
  /// for a slow record also when `slow_read` kept it from being read. It never gets another channel's samples.
  using Handler = std::function<void(ChannelRecord& record, int index)>;

  static constexpr float kSlowBelowHz = 100;
  static constexpr int kMostRecords = server::kMaxChannels;
  static constexpr int kListFull = -1;
  static constexpr int kNoSuchChannel = -2;

  explicit CThreadDataportmulti(dataport::CDataportCtrl& port) : CCustomThreadDataport(port) {}
  ~CThreadDataportmulti() override;

  /// Pauses the reader and gives it `count` unused records, of which the first is current. False unless the count is
  /// from 1 to `kMostRecords`. `after_step` runs when the handler has had all records of a time base's step; until it
  /// returns their blocks stay as they are.
  bool Create(int count, Handler handler, std::function<void()> after_step = {});

  /// Appends a record and makes it current. Returns 0, `kListFull`, or `kNoSuchChannel`, which leaves it unused.
  int AddChannel(int channel);
  /// Gives the current record a channel. When there is no such channel the record becomes unused.
  bool SetChannel(int channel);
  /// Gives the current record a channel that need not be listed, as if it had just left the list.
  void AwaitChannel(const dataport::ChannelRef& channel);
  // False when there is no such record.
  bool SelectRecord(int index);
  bool EnableRecord(int index) { return SetEnabled(index, true); }
  bool DisableRecord(int index) { return SetEnabled(index, false); }
  /// Finds every record's channel again, wherever it stands in the list; for after a `Modify` event.
  void ResolveChannels();

  int CurrentRecord() const { return current_; }
  int RecordCount() const { return static_cast<int>(records_.size()); }
  /// A copy, made between two passes; an unused record when there is no such one.
  ChannelRecord Record(int index) const;

  /// The step of the fast channels, at first 0.1 s. It is rounded to tenths; one that comes to 0 is ignored.
  void SetStep(double step_s);
  double Step() const { return fast_.step_s; }
  /// Switches the second time base on. Without it a slow record is disabled as soon as the reader meets it.
  void EnableSlow(double step_s = 1);
  double SlowStep() const { return slow_.step_s; }

  /// Starts both time bases from a channel's present time.
  void SyncTime(int channel, StartRule rule);
  void SetTime(double end_s) override;

 private:
  /// Counts steps, so that no rounding error adds up.
  struct TimeBase {
    double step_s;
    double origin_s = 0;
    std::int64_t steps = 0;
    BlockForecast forecast = {};
    int polls_out_of_reach = 0;
    bool is_set_back = false;  ///< The next blocks do not follow those before.

    double NextEnd() const { return origin_s + static_cast<double>(steps) * step_s; }
    double LastEnd() const { return origin_s + static_cast<double>(steps - 1) * step_s; }
    void Restart(double end_s) { *this = {step_s, end_s}; }
  };

  Next RunPass() override;
  void BeginAnew() override;
  bool IsDue(bool slow);
  /// For each poll at which a channel has yet to reach the next block: starts again when its time has been set back.
  void FollowSetBack(TimeBase& base, const dataport::ChannelCursor& missing);
  /// Reads all records of a time base and hands them out. False when one of them has to wait after all.
  bool ServeStep(bool slow);
  bool SetEnabled(int index, bool enabled);
  void Describe(ChannelRecord& record) const;
  void Resize(ChannelRecord& record, double samples) const;
  void ChangeStep(TimeBase& base, double step_s);

  Handler handler_;
  std::function<void()> after_step_;
  std::vector<ChannelRecord> records_;
  int current_ = 0;
  TimeBase fast_{0.1};
  TimeBase slow_{1};
  bool slow_enabled_ = false;
  StartRule start_rule_ = StartRule::kTenth;
};

}  // namespace qelora::frame
