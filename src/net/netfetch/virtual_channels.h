#pragma once

#include <QDeadlineTimer>
#include <chrono>
#include <optional>
#include <vector>

#include "net/netfetch/feed.h"
#include "server/dataport/dataport.h"

namespace qelora::netfetch {

/// The received channels as the server has them, numbered in one run. Only the publisher's thread uses it.
class VirtualChannels {
 public:
  /// The control is its own, and must keep identities.
  explicit VirtualChannels(dataport::CDataportCtrl& port) : port_(port) {}

  bool IsEmpty() const { return entries_.empty(); }
  bool Has(const FedChannel& channel) const;
  /// How many of them the server's list holds.
  int CountListed() const;

  /// Removes, moves and inserts channels until they are these. Those that stay keep their rings.
  void Arrange(const FedChannels& wanted);
  /// Brings the names, levels, statuses and identities up to date.
  void Describe();
  /// Writes the backlog of each channel whose last block the server has taken, and so never waits for its cycle.
  void Write();

 private:
  struct Entry {
    std::shared_ptr<FedChannel> channel;
    std::optional<FedChannel::Facts> shown = {};
    double written_s = 0;
    std::chrono::steady_clock::time_point written_at = {};
    /// After that the server is not expected to take the last block any more.
    QDeadlineTimer hand_over = {};
  };

  void RemoveAllBut(const FedChannels& wanted);
  void SortAs(const FedChannels& wanted);
  bool InsertMissing(const FedChannels& wanted);
  bool Show(int number, const FedChannel::Facts& facts);
  bool IsTaken(int number) const;

  dataport::CDataportCtrl& port_;
  std::vector<Entry> entries_;
  /// Another program took the last records just before an insertion, which has left holes among the numbers.
  bool has_holes_ = false;
  std::vector<float> block_;
};

}  // namespace qelora::netfetch
