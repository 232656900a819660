#pragma once

#include <map>

#include "gateways/opcgate/ua/monitored_item.h"

namespace qelora::ua {

/// Monitored items, and the numbered messages in which their changes go out.
class Subscription {
 public:
  /// Takes the interval, lifetime, keep-alive count and most notifications, and writes what the first three came to.
  void Configure(Decoder& in, Encoder& out);
  void SetPublishing(bool is_enabled) { is_publishing_ = is_enabled; }

  int ItemCount() const { return static_cast<int>(items_.size()); }
  // These take a request from after the subscription's identifier. `room` is how many more items the server takes.
  void CreateItems(const AddressSpace& space, int room, Decoder& in, Encoder& out);
  void ModifyItems(Decoder& in, Encoder& out);
  void SetMonitoringMode(Decoder& in, Encoder& out);
  void DeleteItems(Decoder& in, Encoder& out);
  void Republish(Decoder& in, Encoder& out) const;

  Status Acknowledge(std::uint32_t sequence_number);

  void Tick(const AddressSpace& space, DateTime now);
  /// The client has shown that it still wants it.
  void KeepAlive() { unwanted_intervals_ = 0; }
  bool HasExpired() const { return unwanted_intervals_ > lifetime_count_; }

  /// For how many ticks a message has waited for a Publish request; empty while none is due.
  std::optional<int> TicksLate() const { return ticks_late_; }
  /// Writes that message, with the numbers of those that can be republished before it.
  void Publish(DateTime now, qsizetype most_bytes, Encoder& out);

 private:
  bool HasNotifications() const;
  /// A DataChangeNotification.
  ExtensionObject TakeNotifications(qsizetype most_bytes);
  void Retain(const QByteArray& message);

  std::chrono::milliseconds interval_ = kTick;
  std::uint32_t lifetime_count_ = 0;
  std::uint32_t keep_alive_count_ = 0;
  std::uint32_t most_notifications_ = 0;  ///< 0 for any number.
  bool is_publishing_ = true;

  int ticks_in_interval_ = 0;
  /// The first interval ends with a message in any case.
  std::uint32_t intervals_to_keep_alive_ = 1;
  std::uint32_t unwanted_intervals_ = 0;
  std::optional<int> ticks_late_;

  std::map<std::uint32_t, MonitoredItem> items_;
  std::uint32_t last_item_id_ = 0;
  /// Where the last message stopped, so that later items get their turn.
  std::uint32_t next_item_id_ = 0;

  std::uint32_t next_sequence_number_ = 1;
  std::map<std::uint32_t, QByteArray> unacknowledged_;
};

}  // namespace qelora::ua
