#pragma once

#include <QDateTime>
#include <QElapsedTimer>
#include <stop_token>
#include <vector>

#include "net/common/stream.h"
#include "net/netpublish/context.h"
#include "net/netpublish/sent_channel.h"
#include "platform/network.h"

namespace qelora::netpublish {

/// Serves one receiver: the description, the statuses, and then the samples in rounds.
class Session {
 public:
  Session(SenderContext& context, int slot, const platform::TcpSocket& socket, std::stop_token stop);
  ~Session();

  /// Until the receiver has left, or a stop.
  void Run();

 private:
  struct Volume {
    std::int64_t raw = 0;
    std::int64_t sent = 0;
  };

  void AwaitRequest();
  // These are false once the connection is over.
  bool SendRound();
  bool Describe();
  bool SendChannel(int number, double period_s);
  bool Send(QByteArrayView messages, qsizetype raw_size, Volume& volume);

  PackedSamples NextSamples(int number, std::int64_t now, bool is_due);
  PackedSamples Pack(int number, std::int64_t end);

  std::chrono::milliseconds TimeToNextRound(const QElapsedTimer& round, std::int64_t period_ms) const;
  bool HasHungUp() const;
  double LongestPossibleSignal(SentChannel::Progress& progress, std::int64_t now, float rate_hz) const;
  void Skip(SentChannel::Progress& progress, std::int64_t samples, double lost_s);
  /// Where a channel begins to be sent: at the whole second that it has reached, or that of the server if it is empty.
  std::int64_t StartingSample(const SentChannel& channel) const;
  net::TimeStamp StampAt(double channel_time_s) const;
  void Report() const;

  SenderContext& context_;
  dataport::CDataportCtrl& port_;
  const int slot_;
  const platform::TcpSocket& socket_;
  const std::stop_token stop_;
  const QString start_text_ = QDateTime::currentDateTime().toString(" yyyy.MM.dd HH:mm:ss");
  QElapsedTimer on_line_;

  std::optional<int> description_round_;
  int time_epoch_ = 0;
  std::vector<SentChannel> channels_;

  std::vector<float> samples_ = std::vector<float>(net::kMostSamples);
  QByteArray message_;
  net::MessagePacker packer_;

  Volume service_;
  Volume data_;
  double lost_s_ = 0;
};

/// Such as "05:07" or "2 дней 00:05:07".
QString DurationText(std::int64_t seconds);

}  // namespace qelora::netpublish
