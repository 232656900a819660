#pragma once

#include <QObject>
#include <atomic>
#include <mutex>
#include <vector>

#include "net/netpublish/settings.h"
#include "server/dataport/dataport.h"

namespace qelora::netpublish {

/// The least log level at which a line is shown.
enum LogLevel { kAlways = 0, kDetails = 1, kReports = 3, kRounds = 5 };

/// What the window and the slots' threads share. Any thread may use it.
class SenderContext : public QObject {
  Q_OBJECT

 public:
  explicit SenderContext(dataport::CDataportCtrl& port) : port(port) {}

  NetSenderSettings Settings() const;
  /// After a change of the description or the selection, every connection describes its channels again.
  void SetSettings(const NetSenderSettings& settings);

  /// The indexes of the selected channels that exist.
  std::vector<int> SelectedChannels() const;
  net::SenderAnnouncement Announcement() const;

  void WriteLog(const QString& text, LogLevel level);

  dataport::CDataportCtrl& port;

  std::atomic<int> log_level = 0;
  std::atomic<bool> compresses = true;
  std::atomic<double> period_s = 0.1;
  /// Counts the requests to describe the channels again.
  std::atomic<int> description_round = 0;
  /// Counts the jumps of the server's time, after which what is unsent means nothing.
  std::atomic<int> time_epoch = 0;

  std::atomic<int> receivers = 0;
  std::atomic<int> saved_percent = 0;  ///< by packing, in the last round of any slot
  std::atomic<std::int64_t> lost_ms = 0;

 signals:
  void Logged(const QString& text);
  /// The program cannot go on.
  void Failed();

 private:
  mutable std::mutex mutex_;
  NetSenderSettings settings_;
};

}  // namespace qelora::netpublish
