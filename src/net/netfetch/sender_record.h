#pragma once

#include <QElapsedTimer>
#include <functional>
#include <memory>
#include <mutex>

#include "net/common/messages.h"
#include "net/common/texts.h"
#include "net/netfetch/addresses.h"
#include "net/netfetch/feed.h"

namespace qelora::netfetch {

enum class Status { kConnected = 0, kWaiting = 1, kError = 2, kSwitchedOff = 4, kNeverConnected = 5 };

/// A sender as its row shows it.
struct SenderState {
  QString description;
  int channels = 0;
  double bits_per_s = 0;  ///< As announced, until it has been measured.
  double bytes_received = 0;
  bool has_answered = false;  ///< A search.
  bool is_enabled = false;
  bool is_connected = false;
  Status status = Status::kNeverConnected;
};

/// All that is known of one sender. Any thread may use it.
class ServerConnectionInfo {
 public:
  /// `on_status` is called after each change of the status or the log.
  ServerConnectionInfo(Address address, std::function<void()> on_status)
      : address(address), on_status_(std::move(on_status)) {}

  SenderState State() const;
  QString GetLog() const;

  /// A copy of the sender's own address at the end of the text is left out.
  void SetDescription(const QString& text, int channels);
  void UpdateFromAnnouncement(const net::SenderAnnouncement& announcement);
  /// A text is logged unless it is empty or the same as the last.
  void SetStatusText(const QString& text, Status status);
  void SetEnabled(bool is_enabled);
  void SetConnected(bool is_connected);
  void CountBytes(std::size_t bytes);
  /// Measures the rate since the last call, if bytes have come.
  void TakeRateSample();

  const Address address;
  const std::shared_ptr<Feed> feed = std::make_shared<Feed>();

 private:
  const std::function<void()> on_status_;
  mutable std::mutex mutex_;
  SenderState state_;
  QString status_text_;
  net::MessageLog log_;
  QElapsedTimer since_rate_sample_;
  double bytes_at_rate_sample_ = 0;
};

}  // namespace qelora::netfetch
