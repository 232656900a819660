#pragma once

#include <map>

#include "gateways/opcgate/ua/session.h"

namespace qelora::ua {

/// The server without its sockets: discovery, the sessions, and the way of each request to its service.
class Services {
 public:
  /// `url` is the endpoint's, for clients that do not say by which they came.
  Services(AddressSpace& space, const platform::Clock& clock, QString url);

  /// Takes bytes that came on a connection, and answers the requests that they complete. Whatever they are, it never
  /// throws: the channel then is closed.
  void Receive(const std::shared_ptr<Channel>& channel, const QByteArray& bytes);

  /// To be called every `kTick`, unless it is idle.
  void Tick();
  bool IsIdle() const { return sessions_.empty(); }
  bool HasSessionOn(std::uint32_t channel_id) const;

 private:
  void Serve(const Call& call, std::uint32_t channel_id, Decoder& in);
  void FindServers(Decoder& in, Encoder& out) const;
  void GetEndpoints(Decoder& in, Encoder& out) const;
  void CreateSession(const std::shared_ptr<Channel>& channel, Decoder& in, Encoder& out);
  /// These throw `ServiceFault`. The one that has been longest without a connection makes room.
  /// Makes a place for a session of that client.
  void DropSessionFor(const Channel& newcomer);
  Session& SessionOf(const Call& call);
  Session& SessionOn(std::uint32_t channel_id, const Call& call);

  QString ReadUrl(Decoder& in) const;
  void WriteApplication(const QString& url, Encoder& out) const;
  void WriteEndpoints(const QString& url, Encoder& out) const;

  AddressSpace& space_;
  const platform::Clock& clock_;
  const QString url_;
  /// By the random bytes of their tokens.
  std::map<QByteArray, Session> sessions_;
  std::uint32_t last_session_number_ = 0;
};

}  // namespace qelora::ua
