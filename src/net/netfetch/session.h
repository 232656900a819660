#pragma once

#include <QDeadlineTimer>
#include <optional>
#include <stop_token>
#include <vector>

#include "net/common/stream.h"
#include "net/netfetch/publisher.h"
#include "net/netfetch/sender_record.h"

namespace qelora::netfetch {

/// What the bytes of one connection mean, without its socket.
class Session {
 public:
  Session(ServerConnectionInfo& sender, Publisher& publisher, std::stop_token stop)
      : sender_(sender), publisher_(publisher), stop_(std::move(stop)) {}
  /// The sender's channels are marked as gone.
  ~Session();

  /// Where the next bytes go.
  std::span<char> Room() { return framer_.Room(); }
  /// Handles all the messages that these bytes complete. False when the connection must be closed; the sender's status
  /// then says why.
  bool Take(std::size_t size);

 private:
  void Handle(QByteArrayView message);
  void OnDescription(net::Description description);
  void OnStatuses(std::span<const net::ChannelStatus> statuses);
  void CompareClocks(const net::TimeStamp& time);
  void OnSamples(const net::SampleBlock& block);
  void OnWriteCode(int code, int channel);
  void Refuse(const QString& text);

  ServerConnectionInfo& sender_;
  Publisher& publisher_;
  const std::stop_token stop_;
  net::MessageFramer framer_;
  net::MessagePacker packer_;
  std::vector<net::ChannelDescription> described_;
  /// The last description waits for its statuses, without which nobody knows which channel is which.
  bool awaits_statuses_ = false;
  QDeadlineTimer next_change_;
  std::vector<float> samples_;
  bool is_refused_ = false;
  int last_write_code_ = 0;
};

}  // namespace qelora::netfetch
