#pragma once

#include <QObject>
#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

#include "net/common/notice.h"
#include "net/common/texts.h"
#include "net/netpublish/channel_selection.h"
#include "net/netpublish/settings.h"
#include "net/netpublish/shared_samples.h"
#include "server/dataport/dataport.h"

namespace qelora::netpublish {

/// Each serves one receiver.
inline constexpr int kSlots = 10;

/// The least log level at which a line is shown.
enum LogLevel { kAlways = 0, kDetails = 1, kReports = 3, kRounds = 5 };

/// What the window and the slots' threads share. Any thread may use it.
class SenderContext : public QObject {
  Q_OBJECT

 public:
  explicit SenderContext(dataport::CDataportCtrl& port) : port(port) {}

  /// Their selection is that of the list as it is now.
  NetSenderSettings Settings() const;
  /// All but the selection. After a change of that or of the description, every connection describes its channels
  /// again.
  void SetSettings(const NetSenderSettings& settings);
  QString Description() const;
  net::SenderAnnouncement Announcement() const;

  void WriteLog(const QString& text, LogLevel level);
  QString Log() const;

  dataport::CDataportCtrl& port;
  ChannelSelection selection{port};

  std::atomic<int> log_level = 0;
  std::atomic<bool> compresses = true;
  std::atomic<double> period_s = 0.1;
  /// Counts the requests to describe the channels again.
  std::atomic<int> description_round = 0;
  /// Counts the jumps of the server's time, after which what is unsent means nothing.
  std::atomic<int> time_epoch = 0;

  std::array<SharedSamples, net::kMostChannels> shared_samples;  ///< by the channel's place in the description

  std::atomic<int> receivers = 0;
  std::atomic<int> saved_percent = 0;  ///< by packing, in the last round of any slot
  std::atomic<std::int64_t> lost_ms = 0;

 signals:
  void Logged();
  /// The program cannot go on.
  void Failed();

 private:
  mutable std::mutex log_mutex_;
  net::MessageLog log_;
  const net::Notice log_notice_{this, [this] { emit Logged(); }};

  mutable std::mutex mutex_;
  NetSenderSettings settings_;
};

}  // namespace qelora::netpublish
