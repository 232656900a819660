#pragma once

#include <QDeadlineTimer>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "net/common/messages.h"
#include "net/netfetch/backlog.h"

namespace qelora::netfetch {

/// One received channel. The object stands for the channel: while it stays in its feed, the channel keeps its ring.
class FedChannel {
 public:
  struct Facts {
    net::ChannelDescription description;
    std::optional<net::ChannelStatus> status = {};
    bool is_cut_off = false;  ///< Its connection has ended.
  };

  Facts GetFacts() const;

  /// Takes waiting samples, and returns the time at which they end; empty when none wait.
  std::optional<double> Take(std::vector<float>& block, std::int64_t most = Backlog::kLongestWrite);
  bool HasBacklog() const;
  /// Of the latest write.
  void SetWriteCode(int code) { write_code_ = code; }

 private:
  friend class Feed;

  bool HasRoom() const;

  mutable std::mutex mutex_;
  std::condition_variable_any drained_;
  Facts facts_;
  Backlog backlog_;
  std::int64_t reached_sample_ = 0;
  std::atomic<int> write_code_ = 0;
};

using FedChannels = std::vector<std::shared_ptr<FedChannel>>;

/// What one sender delivers, on its way from that sender's thread to the publisher's. The publisher never waits for it.
class Feed {
 public:
  /// A channel that was there before, wherever it stood, stays the same object. Its identity tells it from a namesake,
  /// so give the statuses with the descriptions unless they never come.
  void Describe(const std::vector<net::ChannelDescription>& descriptions, std::span<const net::ChannelStatus> statuses);
  /// The connection has ended. The channels are there for another minute if it `may_return`.
  void CutOff(bool may_return);

  /// Waits while about a second of the channel is still to be written; false when that is so even after `patience`.
  /// What is not read from the connection meanwhile stays with the sender, so a slow publisher loses none of it.
  bool AwaitRoom(int channel, std::chrono::milliseconds patience, const std::stop_token& stop) const;
  /// Queues a block, `shift_s` later than the sender has it. Returns the `dataport::WriteCode` of the channel's latest
  /// write, and nothing for a channel that was not described.
  std::optional<int> Put(const net::SampleBlock& block, double shift_s);

  /// That the server should have.
  FedChannels Channels() const;
  /// Of a feed that has no room in the server, or that a record keeps out of it: `code` answers all its blocks, which
  /// are dropped.
  void Suspend(int code);
  void Resume();
  /// Drops all that waits to be written.
  void Clear();

  /// Whether samples were lost since the last call.
  bool TakeLoss() { return has_loss_.exchange(false); }

 private:
  mutable std::mutex mutex_;
  FedChannels channels_;
  bool is_cut_off_ = true;
  QDeadlineTimer return_;
  std::optional<int> suspension_;
  std::atomic<bool> has_loss_ = false;
};

}  // namespace qelora::netfetch
