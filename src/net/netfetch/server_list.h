#pragma once

#include <QObject>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "net/common/notice.h"
#include "net/netfetch/publisher.h"
#include "net/netfetch/sender_record.h"

namespace qelora::netfetch {

using Sender = std::shared_ptr<ServerConnectionInfo>;

/// The known senders, in the order in which they were added, and their threads. Only the window's thread calls it.
class ServerList : public QObject {
  Q_OBJECT

 public:
  explicit ServerList(std::uint32_t host_window);
  ~ServerList() override;

  std::vector<Sender> Senders() const;
  /// Null when there is none.
  Sender FindSender(Address address) const;
  std::vector<Address> EnabledSenders() const;

  /// Does nothing for the address 0.
  void AddSender(Address address, bool connects);
  /// Ignores an unknown address when so many have been discovered that no more could be connected.
  void AddOrUpdateFromAnnouncement(const net::SenderAnnouncement& announcement, Address address);
  /// Forgets those that were only discovered.
  void PurgeIdleSenders(Address spared);

  void StartSender(Address address);
  void StopSender(Address address);

  /// Of all senders since the start.
  double BytesReceived() const;
  /// Call it every second. False when the server is gone.
  bool Tick();

  /// Messages that belong to no sender.
  QString CommonLog() const;

 signals:
  /// Senders have come or gone, or one was described or switched.
  void ListChanged();
  /// Of a sender's status or log; of the common log for 0.
  void StatusChanged(Address address);
  void DataLost(Address address, const QString& report);
  /// The program cannot go on.
  void Failed();

 private:
  Sender FindOrAdd(Address address);
  bool WasOnlyDiscovered(const ServerConnectionInfo& sender) const;
  void RunThread(ServerConnectionInfo& sender, const std::stop_token& stop);
  void ReportClientError(const QString& text);

  mutable std::mutex mutex_;
  std::vector<Sender> senders_;
  net::MessageLog common_log_;
  std::atomic<int> error_budget_;
  double bytes_at_refill_ = 0;
  const net::Notice list_notice_{this, [this] { emit ListChanged(); }};

  Publisher publisher_;
  /// Has an entry for each sender that has ever been started.
  std::map<Address, std::jthread> threads_;
};

}  // namespace qelora::netfetch
