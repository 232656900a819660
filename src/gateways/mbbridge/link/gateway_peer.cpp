#include "gateways/mbbridge/link/gateway_peer.h"

#include <event2/buffer.h>
#include <poll.h>
#include <unistd.h>

#include "platform/network.h"

namespace qelora::mbbridge {
namespace {

constexpr std::chrono::seconds kHeardFor{30};
constexpr std::chrono::milliseconds kRequestLineTimeout{2000};
constexpr std::chrono::milliseconds kStreamLineTimeout{100};
/// A gateway that refuses connections would otherwise be dialled without rest.
constexpr std::chrono::milliseconds kRedialPause{250};
/// A gateway that has restarted or moved tells nothing to its old connections.
constexpr std::chrono::seconds kLongestOutage{20};
constexpr std::chrono::seconds kKeepAlivePeriod{5};

}  // namespace

GatewayPeer::GatewayPeer(event_base* loop, GatewayKey key, const GatewayCallbacks& callbacks)
    : loop_(loop),
      key_(key),
      callbacks_(callbacks),
      liveness_(loop,
                [this] {
                  status_.is_heard = false;
                  Report();
                }),
      redial_pause_(loop, [this] { ApplyConnectionRule(); }) {}

bool GatewayPeer::MayBeAt(in_addr_t address) const {
  return address_ == INADDR_ANY || address == address_ ||
         (!status_.IsConnected() && std::chrono::steady_clock::now() - last_sign_ > kHeardFor);
}

void GatewayPeer::NoteSign(in_addr_t address) {
  address_ = address;
  last_sign_ = std::chrono::steady_clock::now();
}

void GatewayPeer::NoteHeard(GatewayEndpoint endpoint) {
  NoteSign(endpoint.address);
  liveness_.Start(kHeardFor);
  endpoint_ = endpoint;
  if (!std::exchange(status_.is_heard, true)) Report();
  ApplyConnectionRule();
}

void GatewayPeer::TakeAccepted(in_addr_t address, platform::FileDescriptor requests, platform::FileDescriptor stream) {
  if (status_.has_accepted_pair) return;
  NoteSign(address);
  accepted_ = {MakeConnection(GatewayLine::kRequests, requests), MakeConnection(GatewayLine::kStream, stream)};
  status_.has_accepted_pair = true;
  Report();
  ApplyConnectionRule();
}

void GatewayPeer::Forget() {
  Drop(accepted_);
  status_.is_heard = false;
  Report();
}

void GatewayPeer::Allow(bool allowed) {
  allowed_ = allowed;
  if (!allowed) {
    Drop(outgoing_);
    Drop(accepted_);
  }
  ApplyConnectionRule();
}

void GatewayPeer::Send(QByteArrayView bytes) {
  if (status_.IsConnected()) bufferevent_write(PairInUse().front().get(), bytes.data(), bytes.size());
}

void GatewayPeer::DropIfHungUp() {
  if (status_.state == GatewayState::kAccepted) return;
  for (const Connection& connection : accepted_) {
    if (!connection) return;
    pollfd descriptor{bufferevent_getfd(connection.get()), POLLRDHUP, 0};
    if (::poll(&descriptor, 1, 0) > 0) return Drop(accepted_);
  }
}

GatewayPeer::Connection GatewayPeer::MakeConnection(GatewayLine line, const platform::FileDescriptor& socket) {
  platform::EndWhenPeerIsGone(socket.Get(), kKeepAlivePeriod, kLongestOutage);
  Connection connection(
      bufferevent_socket_new(loop_, ::dup(socket.Get()), BEV_OPT_CLOSE_ON_FREE | BEV_OPT_DEFER_CALLBACKS));
  bufferevent_setcb(
      connection.get(), [](bufferevent* own, void* peer) { static_cast<GatewayPeer*>(peer)->OnReadable(own); }, nullptr,
      [](bufferevent* own, short what, void* peer) { static_cast<GatewayPeer*>(peer)->OnEvent(own, what); }, this);
  const timeval timeout = ToTimeval(line == GatewayLine::kRequests ? kRequestLineTimeout : kStreamLineTimeout);
  bufferevent_set_timeouts(connection.get(), &timeout, &timeout);
  return connection;
}

void GatewayPeer::ApplyConnectionRule() {
  if (status_.state != GatewayState::kIdle || !allowed_) return;
  if (status_.is_heard && !redial_pause_.IsStarted()) {
    Enter(GatewayState::kConnecting);
    Dial(GatewayLine::kRequests);
  } else if (status_.has_accepted_pair) {
    Enter(GatewayState::kAccepted);
  }
}

void GatewayPeer::Dial(GatewayLine line) {
  const auto index = static_cast<std::uint16_t>(line);
  const sockaddr_in address = SocketAddress({endpoint_.address}, endpoint_.port + index);
  const platform::FileDescriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  outgoing_[index] = MakeConnection(line, socket);
  if (bufferevent_socket_connect(outgoing_[index].get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) !=
      0) {
    Drop(outgoing_);
  }
}

void GatewayPeer::Enter(GatewayState state) {
  status_.state = state;
  if (status_.IsConnected()) {
    for (const Connection& connection : PairInUse()) bufferevent_enable(connection.get(), EV_READ | EV_WRITE);
  }
  Report();
}

void GatewayPeer::Drop(Pair& pair) {
  if (!pair.front()) return;
  if (status_.IsConnected() && &pair == &PairInUse()) NoteSign(address_);
  if (&pair == &PairInUse()) status_.state = GatewayState::kIdle;
  if (&pair == &outgoing_) redial_pause_.Start(kRedialPause);
  pair = {};
  status_.has_accepted_pair = accepted_.front() != nullptr;
  Report();
}

void GatewayPeer::OnEvent(bufferevent* connection, short what) {
  const GatewayLine line = LineOf(connection);
  if (what & (BEV_EVENT_EOF | BEV_EVENT_ERROR)) {
    Drop(accepted_[static_cast<int>(line)].get() == connection ? accepted_ : outgoing_);
  } else if (what & BEV_EVENT_CONNECTED) {
    line == GatewayLine::kRequests ? Dial(GatewayLine::kStream) : Enter(GatewayState::kOutgoing);
  } else if (what & BEV_EVENT_TIMEOUT) {
    bufferevent_enable(connection, status_.IsConnected() ? EV_READ | EV_WRITE : EV_WRITE);
    if (what & BEV_EVENT_READING) callbacks_.data(key_, line, {});
  }
  ApplyConnectionRule();
}

void GatewayPeer::OnReadable(bufferevent* connection) const {
  QByteArray bytes(static_cast<qsizetype>(evbuffer_get_length(bufferevent_get_input(connection))), Qt::Uninitialized);
  bufferevent_read(connection, bytes.data(), bytes.size());
  callbacks_.data(key_, LineOf(connection), std::move(bytes));
}

GatewayLine GatewayPeer::LineOf(const bufferevent* connection) const {
  const bool is_first = connection == outgoing_.front().get() || connection == accepted_.front().get();
  return is_first ? GatewayLine::kRequests : GatewayLine::kStream;
}

}  // namespace qelora::mbbridge
