#pragma once

#include <QObject>
#include <cstdint>
#include <vector>

#include "frame/channel_list.h"
#include "frame/qel_thread.h"
#include "platform/wakeup.h"
#include "server/dataport/channel_cursor.h"

namespace qelora::frame {

/// Where the first block ends, from the channel's present time.
enum class StartRule {
  kTenth,       ///< one step after the nearest tenth of a second
  kSecond,      ///< one step after the nearest second
  kTenSeconds,  ///< one step after the nearest ten seconds
  kNextSecond,  ///< one step after the next whole second
  kPastSecond,  ///< at the last whole second
  kNow,         ///< at the newest sample
};

double FirstBlockEnd(StartRule rule, double now_s, double step_s);

/// What the readers of the data server share. All methods of a reader may be called at any time by its owner and by its
/// handler, except that a handler does not replace itself; they take effect between two blocks.
class CCustomThreadDataport : public QObject, public CCustomQelThread {
  Q_OBJECT

 public:
  /// Makes the next block end at this time.
  virtual void SetTime(double end_s) = 0;

  /// The list in which indexes count that are given from now on: the server's own may have shifted since it was read.
  /// Until then they count in that.
  void CountIn(const ChannelList& channels);

 signals:
  /// The server is gone, and the reader has ended. Emitted on the owner's thread.
  void ServerLost();
  /// Again and again one channel's samples were overwritten before another's came, so there are no blocks. Emitted on
  /// the owner's thread, and not again until a block has been read or other channels are.
  void ChannelsOutOfReach();

 protected:
  /// A reader starts at most one block, one step and the start rule's rounding ahead of its channel.
  static constexpr double kLongestLeadS = 10;
  /// A publisher that writes its last samples anew takes its channel's time back for a moment only.
  static constexpr int kPollsUntilSetBack = 50;

  explicit CCustomThreadDataport(dataport::CDataportCtrl& port) : port_(port), time_zeros_(port.TimeZeros()) {}

  dataport::CDataportCtrl& port() const { return port_; }

  /// On the channel at that index, wherever it stands now. Without such a channel it has no `ref`.
  dataport::ChannelCursor CursorOn(int channel) const;
  /// The length of the list in which indexes count.
  int CountListed() const { return listed_.empty() ? port_.QuanChan() : static_cast<int>(listed_.size()); }
  /// As it was last listed when the channel has left the list.
  float RateOf(const dataport::ChannelCursor& cursor) const;

  /// Starts again at the channels' present time, before the first pass after a new time zero. Nothing that was read
  /// before that joins what follows, however little the time has been set back.
  virtual void BeginAnew();

  /// Tells the server that the channel is being read. False, with `ServerLost` on its way, when there is no server.
  bool MarkInUse(int channel);
  /// Ends a pass in which nothing was due, nor will be before that time.
  Next WaitUntil(Clock::time_point earliest);
  /// For after each read of the newest block of several channels: whether a ring had overtaken even that.
  void NoteLoss(bool is_lost);

 private:
  struct Listed {
    dataport::ChannelRef ref;
    float rate_hz;
  };

  void BeginPass() final;

  dataport::CDataportCtrl& port_;
  std::uint32_t time_zeros_;  ///< At the last pass.
  std::vector<Listed> listed_;
  int losses_in_a_row_ = 0;
  platform::Wakeup server_lost_{[this] { emit ServerLost(); }};
  platform::Wakeup out_of_reach_{[this] { emit ChannelsOutOfReach(); }};
};

}  // namespace qelora::frame
