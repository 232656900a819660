#include "gateways/opcgate/ua/services.h"

#include <algorithm>
#include <cmath>

namespace qelora::ua {
namespace {

constexpr qsizetype kSecretBytes = 32;
constexpr double kShortestSessionMs = 10'000;
constexpr double kLongestSessionMs = 3'600'000;
constexpr qsizetype kLongestUrl = 4096;
constexpr std::uint32_t kAnonymousIdentityToken = 321;
constexpr char kBinaryTransport[] = "http://opcfoundation.org/UA-Profile/Transport/uatcp-uasc-uabinary";

/// Whether a list by which a client narrows its question lets this through.
bool ReadFilter(Decoder& in, const QString& ours) {
  const int count = in.Count();
  bool passes = count == 0;
  for (int i = 0; i < count; ++i) passes |= in.Read<QString>() == ours;
  return passes;
}

void ActivateSession(Session& session, const std::shared_ptr<Channel>& channel, Decoder& in, Encoder& out) {
  in.Skip<QString, QByteArray>();                                                   // a signature
  for (int left = in.Count(); left > 0; --left) in.Skip<QByteArray, QByteArray>();  // certificates
  in.SkipArray<QString>();                                                          // languages
  const NodeId user = in.Read<ExtensionObject>().encoding;
  if (user != NodeId{} && user != NodeId::Standard(kAnonymousIdentityToken)) {
    throw ServiceFault{Status::kBadIdentityTokenInvalid};
  }
  session.Activate(channel);
  out << RandomBytes(kSecretBytes) << kEmpty << kEmpty;
}

}  // namespace

Services::Services(AddressSpace& space, const platform::Clock& clock, QString url)
    : space_(space), clock_(clock), url_(std::move(url)) {}

void Services::Receive(const std::shared_ptr<Channel>& channel, const QByteArray& bytes) {
  channel->Receive(bytes);
  try {
    while (const std::optional<Channel::Request> request = channel->NextRequest()) {
      Decoder in(request->body);
      const Call call{channel, request->id, in.Read<RequestHeader>()};
      const auto lock = space_.Lock();
      try {
        Serve(call, channel->id(), in);
      } catch (const ServiceFault& fault) {
        call.Refuse(fault.status, space_.Now());
      }
    }
  } catch (const ProtocolError& error) {
    channel->Fail(error.status);
  }
}

void Services::Tick() {
  const auto lock = space_.Lock();
  for (auto& [token, session] : sessions_) session.Tick();
  std::erase_if(sessions_, [](const auto& entry) { return entry.second.HasTimedOut(); });
}

bool Services::HasSessionOn(std::uint32_t channel_id) const {
  return std::ranges::any_of(sessions_, [=](const auto& entry) { return entry.second.channel_id() == channel_id; });
}

void Services::Serve(const Call& call, std::uint32_t channel_id, Decoder& in) {
  Encoder out = BeginResponse(call.header, space_.Now());
  switch (call.header.service) {
    case Service::kFindServers:
      FindServers(in, out);
      break;
    case Service::kGetEndpoints:
      GetEndpoints(in, out);
      break;
    case Service::kCreateSession:
      CreateSession(call.channel.lock(), in, out);
      break;
    case Service::kActivateSession:
      ActivateSession(SessionOf(call).IsActivated() ? SessionOf(call) : SessionOn(channel_id, call),
                      call.channel.lock(), in, out);
      break;
    case Service::kCloseSession:
      SessionOn(channel_id, call).RefusePublishes(Status::kBadSessionClosed);
      sessions_.erase(call.header.session_token.bytes);
      break;
    default:
      Session& session = SessionOn(channel_id, call);
      if (!session.IsActivated()) throw ServiceFault{Status::kBadSessionNotActivated};
      if (call.header.service == Service::kPublish) return session.QueuePublish(call, in);
      Usage usage;
      for (const auto& [token, each] : sessions_) each.AddTo(usage);
      session.Serve(call.header.service, usage, in, out);
  }
  call.Respond(out, space_.Now());
}

void Services::FindServers(Decoder& in, Encoder& out) const {
  const QString url = ReadUrl(in);
  in.SkipArray<QString>();  // languages
  if (ReadFilter(in, space_.identity().uri)) {
    WriteApplication(url, out.Count(1));
  } else {
    out << kEmpty;
  }
}

void Services::GetEndpoints(Decoder& in, Encoder& out) const {
  const QString url = ReadUrl(in);
  in.SkipArray<QString>();  // languages
  if (ReadFilter(in, kBinaryTransport)) {
    WriteEndpoints(url, out);
  } else {
    out << kEmpty;
  }
}

void Services::CreateSession(const std::shared_ptr<Channel>& channel, Decoder& in, Encoder& out) {
  in.Skip<QString, QString, LocalizedText, std::int32_t, QString, QString>();  // the client's description
  in.SkipArray<QString>();                                                     // and its addresses
  in.Skip<QString>();                                                          // the server that it means
  const QString url = ReadUrl(in);
  in.Skip<QString, QByteArray, QByteArray>();  // the session's name, a nonce and a certificate
  const auto wanted_ms = in.Read<double>();
  const double timeout_ms =
      wanted_ms > kShortestSessionMs ? std::min(wanted_ms, kLongestSessionMs) : kShortestSessionMs;
  if (std::ssize(sessions_) >= kMostSessions) DropSessionFor(*channel);

  const NodeId token{0, NodeId::Kind::kOpaque, 0, RandomBytes(kSecretBytes)};
  sessions_.try_emplace(token.bytes, space_, clock_, channel, std::chrono::milliseconds(std::lround(timeout_ms)));
  out << NodeId{kOwnSpace, NodeId::Kind::kNumber, ++last_session_number_, {}} << token << timeout_ms;
  out << RandomBytes(kSecretBytes) << kNull;  // a nonce, and no certificate
  WriteEndpoints(url, out);
  out << kEmpty << kNull << kNull << std::uint32_t{kMostMessageBytes};  // nothing is certified or signed
}

void Services::DropSessionFor(const Channel& newcomer) {
  const auto rank = [](const auto& entry) {
    return std::pair(entry.second.IsConnected(), entry.second.last_connected());
  };
  const auto forsaken = std::ranges::min_element(sessions_, {}, rank);
  if (!forsaken->second.IsConnected()) {
    sessions_.erase(forsaken);
    return;
  }
  std::vector<platform::Occupant> holders;
  for (const auto& [token, session] : sessions_) holders.push_back(session.channel()->Holder());
  const std::optional<int> place = platform::SlotFor(newcomer.Holder().host, holders);
  if (!place) throw ServiceFault{Status::kBadTooManySessions};
  const auto dropped = std::next(sessions_.begin(), *place);
  dropped->second.RefusePublishes(Status::kBadSessionClosed);
  sessions_.erase(dropped);
}

Session& Services::SessionOf(const Call& call) {
  const auto found = sessions_.find(call.header.session_token.bytes);
  if (found == sessions_.end()) throw ServiceFault{Status::kBadSessionIdInvalid};
  return found->second;
}

Session& Services::SessionOn(std::uint32_t channel_id, const Call& call) {
  Session& session = SessionOf(call);
  if (session.channel_id() != channel_id) throw ServiceFault{Status::kBadSecureChannelIdInvalid};
  return session;
}

QString Services::ReadUrl(Decoder& in) const {
  // The client's own way of naming the server is the one by which it can reach it.
  const auto url = in.Read<QString>();
  return url.startsWith(u"opc.tcp://") && url.size() <= kLongestUrl ? url : url_;
}

void Services::WriteApplication(const QString& url, Encoder& out) const {
  constexpr std::int32_t kServerApplication = 0;
  const Identity& identity = space_.identity();
  out << identity.uri << identity.uri << LocalizedText{identity.name} << kServerApplication << kNull << kNull;
  out.Count(1) << url;
}

void Services::WriteEndpoints(const QString& url, Encoder& out) const {
  constexpr std::int32_t kAnonymousUser = 0;
  constexpr std::uint8_t kLowestSecurityLevel = 0;
  WriteApplication(url, out.Count(1) << url);
  out << kNull << kSecurityModeNone << QString(kSecurityPolicyNone);
  out.Count(1) << QString("anonymous") << kAnonymousUser << kNull << kNull << kNull;
  out << QString(kBinaryTransport) << kLowestSecurityLevel;
}

}  // namespace qelora::ua
