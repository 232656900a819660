#pragma once

#include <functional>
#include <optional>

#include "gateways/opcgate/ua/encoding.h"
#include "platform/clock.h"
#include "platform/network.h"

namespace qelora::ua {

inline constexpr char kSecurityPolicyNone[] = "http://opcfoundation.org/UA/SecurityPolicy#None";
inline constexpr std::int32_t kSecurityModeNone = 1;

/// One connection's greeting, secure channel (of the policy None) and chunks. It knows no socket.
class Channel {
 public:
  struct Request {
    std::uint32_t id;
    QByteArray body;
  };

  Channel(std::uint32_t id, in_addr_t host, const platform::Clock& clock, std::function<void(const QByteArray&)> send);

  std::uint32_t id() const { return id_; }
  /// Who holds a place on it. The older a channel, the lower its number.
  platform::Occupant Holder() const { return {host_, static_cast<int>(id_)}; }

  void Receive(const QByteArray& bytes) { received_ += bytes; }
  /// The next whole request among what was received. Throws `ProtocolError`.
  std::optional<Request> NextRequest();

  /// The most that a response may hold.
  qsizetype MostResponseBytes() const { return most_response_bytes_; }
  void Respond(std::uint32_t request_id, const QByteArray& body);

  /// Sends an Error message and closes.
  void Fail(Status status);
  /// Fails when the peer has not opened the channel in time, or not renewed it.
  void CheckTime();
  /// Nothing more is read or sent: the connection is to be ended.
  bool IsClosed() const { return state_ == State::kClosed; }

 private:
  enum class State { kNew, kGreeted, kOpen, kClosed };

  std::optional<Request> TakeChunk(QByteArrayView type, char part, Decoder& in);
  void Greet(Decoder& in);
  void Open(Decoder& in);
  void CheckToken(Decoder& in);
  /// Returns the request's id.
  std::uint32_t CheckSequence(Decoder& in);
  void SendChunk(QByteArrayView type_and_part, const Encoder& rest);

  const std::uint32_t id_;
  const in_addr_t host_;  ///< The client's computer.
  const platform::Clock& clock_;
  const std::function<void(const QByteArray&)> send_;

  State state_ = State::kNew;
  platform::Clock::SteadyTime deadline_;
  qsizetype most_received_chunk_;
  qsizetype most_sent_chunk_ = 0;
  qsizetype most_response_bytes_ = 0;
  /// After a renewal the old token serves, both ways, until the peer has used the new one.
  std::uint32_t token_ = 0;
  std::uint32_t newest_token_ = 0;
  std::optional<std::uint32_t> received_sequence_;
  std::uint32_t sent_sequence_ = 0;
  QByteArray received_;
  std::optional<Request> unfinished_;
};

}  // namespace qelora::ua
