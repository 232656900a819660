#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "frame/absence.h"
#include "frame/aligned_read.h"
#include "frame/block_forecast.h"
#include "frame/dataport_thread.h"

namespace qelora::frame {

/// How a channel whose rate is not the first channel's is read.
enum class OtherRates {
  kResample,  ///< at the first channel's rate: all channels of a block have one length
  kKeep,      ///< at its own rate: the same time, another length
};

/// Which blocks reach the handler.
enum class Accept {
  kRead,        ///< all that the server delivered, also with NaN in the gaps of a signal
  kWithoutNan,  ///< only those without NaN
  kAll,         ///< also those that it refused; see `Block::result`
};

struct ReadPlan {
  /// Indexes in the list of channels; those outside it are clamped. The first one's samples count the time.
  std::vector<int> channels = {0};
  /// By place in `channels`, those that need not be there: blocks wait no more than a second for one, and then have NaN
  /// in its place. The first one counts the time also then.
  std::vector<bool> optional = {};
  /// From one block's end to the next; cut to whole samples.
  double step_s = 0.1;
  /// When positive, the step in samples of the decade, in place of `step_s`.
  int step = 0;
  /// Samples of the decade in a block. With 0 it is one step long, so that blocks join without gap or overlap.
  int length = 0;
  int decade = 0;
  StartRule start = StartRule::kTenth;
  OtherRates other_rates = OtherRates::kResample;
  Accept accept = Accept::kRead;
  /// Whether blocks that begin before time zero are read, with NaN in front.
  bool pad_start = false;
  /// `length` is cut to this share of the full-rate ring, and to what the rings of all channels deliver.
  double ring_share = 0.5;

  /// Whether the two differ in nothing but the channels' indexes, which change when channels move in the list.
  bool IsLike(ReadPlan other) const {
    other.channels = channels;
    return *this == other;
  }
  bool operator==(const ReadPlan&) const = default;
};

/// What a plan comes to on the first channel.
struct BlockShape {
  double rate_hz = 0;  ///< of the decade
  int length = 0;
  double step_s = 0;
  std::int64_t step = 0;  ///< in full-rate samples
};

/// By these, a signal is told from noise.
struct ChannelLevels {
  float max = 0;
  float min = 0;
};

struct Block {
  /// One entry for each channel of the plan. The handler may overwrite them.
  std::vector<std::vector<float>> samples;
  /// What the channels tell of themselves. A handler that asks for it at their indexes may get a neighbour's.
  std::vector<ChannelLevels> levels = {};
  /// The channels' indexes when the block was read.
  std::vector<int> channels;
  BlockShape shape;
  /// Just after the last sample: in seconds, as `PutData` takes it, and in full-rate samples of the first channel.
  double end_s = 0;
  std::int64_t end = 0;
  std::int64_t origin = 0;  ///< Where the first channel began, in the same samples.
  /// The results of `GetData`, ORed: 0, 1 for a NaN, or negative for a refusal.
  int result = 0;
  /// Whether a ring had overwritten some of it. A handler that reads more of its channels sets this as well.
  bool is_overtaken = false;
  /// Whether the block before it, one step earlier, reached the handler too, and held no NaN. Where the clocks of
  /// several modules drift apart, a block now and then does not join the one before.
  bool continues = false;
  /// Since when the channels are known to have their unit and sensitivity; 0 when these have not changed. A handler
  /// that reads more of their past itself takes nothing from before.
  double scale_start_s = 0;
};

/// Reads blocks that end at the same time on all its channels and runs a handler on each, on its own thread. When it is
/// behind it reads without pause; should the ring overtake it, it jumps ahead. While one of the channels gives no
/// signal it waits, and what the program publishes is NaN; then it starts again by the plan's start rule. The program's
/// own channel, which stands for an absent one, never gives a signal.
class CThreadDataport : public CCustomThreadDataport {
 public:
  /// The block is the handler's until it returns. What the window needs goes there by value, through a `ResultQueue`.
  using Handler = std::function<void(Block&)>;

  explicit CThreadDataport(dataport::CDataportCtrl& port) : CCustomThreadDataport(port) {}
  ~CThreadDataport() override;

  /// Pauses the reader and takes a new plan. The result is what an engine needs for sizing its buffers.
  BlockShape Prepare(ReadPlan plan);
  /// Reads the prepared plan from its start rule on, but nothing from before a `Prepare` that has found the same
  /// channels in another unit or sensitivity.
  void Start(Handler handler);
  /// `Prepare` and `Start`.
  BlockShape Start(ReadPlan plan, Handler handler);

  /// Whether the channels that it reads stand at these places of the list, which may have shifted.
  bool IsOn(std::span<const int> channels) const;

  /// Starts again by the plan's start rule.
  void SyncTime();
  void SetTime(double end_s) override;
  /// For a handler that has read more of the block's channels at their indexes. True when the list has shifted since:
  /// some of that may be a neighbour's, so the handler drops it, and the block comes again.
  bool RepeatIfShifted();
  /// Changes the length, but not the step, from the next block on. False when it is below 1, or had to be cut.
  bool SetBlockSize(int length);

  /// When the reader has a plan but is paused, tells the server in its place that the channels are in use. False
  /// otherwise.
  bool MarkInUseIfPaused();

 private:
  static constexpr std::int64_t kNothingDue = -1;

  Next RunPass() override;
  dataport::ChannelCursor CursorInList(int channel) const;
  /// Learns how far all channels have got. False when the server is gone.
  bool Poll();
  void BeginAnew() override { SyncTime(); }
  /// Whether a channel that has to be there gives no signal.
  bool IsAnyAway() const;
  bool IsAnyValueless() const;
  /// Starts again when the pace's time has been set back.
  void FollowSetBack();
  bool IsOptional(std::size_t place) const { return place < plan_.optional.size() && plan_.optional[place]; }
  /// The first channel that has to be there.
  const dataport::ChannelCursor& Pace() const;
  /// False while a channel that has to be there is not in the list.
  bool FollowChannels();
  void TakeRate(float full_rate_hz);
  void ReadBlock();
  int ReadChannel(const dataport::ChannelCursor& cursor, std::vector<float>& samples);

  ReadPlan plan_;
  Handler handler_;
  std::vector<dataport::ChannelCursor> cursors_;
  std::vector<ChannelScale> scales_;  ///< By cursor, when the plan was prepared.
  double rescaled_s_ = 0;             ///< When that was, if they have changed.
  std::vector<bool> is_silent_;       ///< By cursor, at the last poll.
  /// Of the first channel, as it was last listed: all are read at its moments.
  SampleTimes lead_;
  BlockShape shape_;
  float full_rate_hz_ = 1;
  int decade_factor_ = 1;
  std::int64_t next_end_ = 0;
  std::int64_t due_end_ = kNothingDue;  ///< How far all channels had got at the last poll.
  int polls_out_of_reach_ = 0;
  bool continues_ = false;
  Absence absence_;
  BlockForecast forecast_;
  Block block_;
};

}  // namespace qelora::frame
