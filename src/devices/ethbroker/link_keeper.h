#pragma once

#include <QStringList>
#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "devices/common/net_device.h"

namespace qelora::ethbroker {

/// Keeps the modules of one list connected, each on a thread of its own, so that none waits for another.
class LinkKeeper {
 public:
  /// `on_connection` is called on those threads.
  LinkKeeper(std::vector<devices::NetDeviceEntry> entries, std::function<void()> on_connection);
  /// Waits until all links are closed.
  ~LinkKeeper();

  /// The descriptions of the modules that can be used now, in list order.
  QStringList ReadyDevices() const;

  /// Begins to cut the attempts short and to close the links.
  void Stop();
  bool HasEnded() const { return running_ == 0; }

 private:
  void Keep(std::size_t index, const std::stop_token& stop);
  /// One attempt. True when the link is open.
  bool Connect(std::size_t index, const std::stop_token& stop);
  /// Returns at a stop, and when the link will not come back by itself. It is closed then.
  void Hold(std::size_t index, const std::stop_token& stop);

  /// A module takes one connection at a time: links of two entries to it would cut each other off for ever.
  bool IsListedBefore(std::size_t index) const;
  devices::NetDeviceEntry Entry(std::size_t index) const;
  void CorrectType(std::size_t index, int type);
  void SetDescription(std::size_t index, std::optional<QString> description);

  const std::function<void()> on_connection_;
  mutable std::mutex mutex_;
  std::vector<devices::NetDeviceEntry> entries_;
  /// An entry has one while its link is open.
  std::vector<std::optional<QString>> descriptions_;
  std::atomic<int> running_ = 0;
  std::vector<std::jthread> workers_;
};

}  // namespace qelora::ethbroker
