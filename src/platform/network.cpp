#include "platform/network.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <vector>

namespace qelora::platform {
namespace {

constexpr int kSocketFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

constexpr std::chrono::seconds kKeepAlivePeriod{10};

/// Where data stay unacknowledged, the system's pauses between its attempts grow as long as the outage, which then
/// lasts twice as long. Linux before 6.15 has no such option.
constexpr int kRtoMaxMsOption = 44;
constexpr int kLongestPauseMs = 2000;
/// As long as the system tries with its usual pauses; of the short ones it counts no more.
constexpr std::chrono::minutes kLongestOutage{15};

void SetOption(int socket, int level, int option, int value) {
  ::setsockopt(socket, level, option, &value, sizeof value);
}

std::optional<tcp_info> ReadInfo(int socket) {
  tcp_info info{};
  socklen_t size = sizeof info;
  if (::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return std::nullopt;
  return info;
}

sockaddr_in Endpoint(in_addr address, std::uint16_t port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = address, .sin_zero = {}};
}

int MillisecondsUntil(Deadline deadline) {
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
  return static_cast<int>(std::clamp<std::int64_t>(left.count(), 0, std::numeric_limits<int>::max()));
}

}  // namespace

bool WaitForAny(std::span<pollfd> descriptors, Deadline deadline, std::stop_token stop) {
  FileDescriptor stopped;
  if (stop.stop_possible()) {
    stopped = FileDescriptor(::eventfd(0, EFD_CLOEXEC));
    if (!stopped) return false;
  }
  const std::stop_callback on_stop(stop, [&stopped] { ::eventfd_write(stopped.Get(), 1); });
  std::vector<pollfd> all(descriptors.begin(), descriptors.end());
  all.push_back({stopped.Get(), POLLIN, 0});
  for (;;) {
    const int left_ms = MillisecondsUntil(deadline);
    const int ready = ::poll(all.data(), all.size(), left_ms);
    if (stop.stop_requested() || (ready < 0 && errno != EINTR) || (ready == 0 && left_ms == 0)) return false;
    if (ready > 0) break;
  }
  std::copy_n(all.begin(), descriptors.size(), descriptors.begin());
  return true;
}

bool WaitForEvents(int descriptor, short events, Deadline deadline, std::stop_token stop) {
  pollfd one[] = {{descriptor, events, 0}};
  return WaitForAny(one, deadline, std::move(stop));
}

std::optional<in_addr> ResolveHost(const QString& host) {
  addrinfo hints{};
  hints.ai_family = AF_INET;
  addrinfo* found = nullptr;
  if (host.isEmpty() || ::getaddrinfo(host.toUtf8(), nullptr, &hints, &found) != 0) return std::nullopt;
  const in_addr address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
  ::freeaddrinfo(found);
  return address;
}

QString ToString(in_addr address) {
  char text[INET_ADDRSTRLEN] = {};
  return QString::fromLatin1(::inet_ntop(AF_INET, &address, text, sizeof text));
}

std::optional<int> SlotFor(in_addr_t newcomer, std::span<const Occupant> occupants) {
  const auto count = [&](in_addr_t host) { return std::ranges::count(occupants, host, &Occupant::host); };
  const auto is_left_behind = [&](const Occupant& occupant) { return occupant.host == newcomer && occupant.is_silent; };
  const auto claim = [&](const Occupant& occupant) {
    return std::tuple(occupant.host == INADDR_ANY, is_left_behind(occupant), count(occupant.host), -occupant.arrival);
  };
  const auto found = std::ranges::max_element(occupants, {}, claim);
  const bool is_open_to_newcomer = found->host == INADDR_ANY || is_left_behind(*found);
  if (!is_open_to_newcomer && count(found->host) < count(newcomer) + 2) return std::nullopt;
  return static_cast<int>(found - occupants.begin());
}

void EndWhenPeerIsGone(int socket, std::chrono::seconds keep_alive_period, std::chrono::milliseconds longest_outage) {
  const auto period_s = static_cast<int>(keep_alive_period.count());
  SetOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
  SetOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, period_s);
  SetOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, period_s);
  SetOption(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, static_cast<int>(longest_outage.count()));
}

TcpSocket::TcpSocket(FileDescriptor socket, sockaddr_in peer) : StreamSocket(std::move(socket)), peer_(peer) {
  SetOption(socket_.Get(), IPPROTO_TCP, TCP_NODELAY, 1);
  SetOption(socket_.Get(), IPPROTO_TCP, kRtoMaxMsOption, kLongestPauseMs);
  EndWhenPeerIsGone(socket_.Get(), kKeepAlivePeriod, kLongestOutage);
}

void TcpSocket::LimitOutage(std::chrono::milliseconds longest) const {
  SetOption(socket_.Get(), IPPROTO_TCP, TCP_USER_TIMEOUT, static_cast<int>(longest.count()));
}

bool TcpSocket::HasPeer() const {
  constexpr std::chrono::milliseconds kLongestSilence = 3 * kKeepAlivePeriod;
  const std::optional<tcp_info> info = ReadInfo(socket_.Get());
  return !info || info->tcpi_last_ack_recv < kLongestSilence.count();
}

bool TcpSocket::IsPeerSilent() const {
  constexpr std::chrono::milliseconds kLongestDelay{5000};
  const std::optional<tcp_info> info = ReadInfo(socket_.Get());
  return info && (info->tcpi_unacked > 0 || info->tcpi_probes > 0) && info->tcpi_last_ack_recv > kLongestDelay.count();
}

std::optional<TcpSocket> TcpSocket::Connect(in_addr address, std::uint16_t port, Deadline deadline,
                                            std::stop_token stop) {
  FileDescriptor socket(::socket(AF_INET, SOCK_STREAM | kSocketFlags, 0));
  const sockaddr_in peer = Endpoint(address, port);
  if (::connect(socket.Get(), reinterpret_cast<const sockaddr*>(&peer), sizeof peer) != 0 && errno != EINPROGRESS) {
    return std::nullopt;
  }
  int error = ETIMEDOUT;
  socklen_t size = sizeof error;
  if (WaitForEvents(socket.Get(), POLLOUT, deadline, std::move(stop))) {
    ::getsockopt(socket.Get(), SOL_SOCKET, SO_ERROR, &error, &size);
  }
  if (error == 0) return TcpSocket(std::move(socket), peer);
  errno = error;
  return std::nullopt;
}

bool StreamSocket::Send(QByteArrayView bytes, std::stop_token stop, bool more, Deadline deadline) const {
  while (!bytes.empty()) {
    const ssize_t sent =
        ::send(socket_.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT | (more ? MSG_MORE : 0));
    if (sent >= 0) {
      bytes = bytes.sliced(sent);
    } else if (errno != EAGAIN || !WaitForEvents(socket_.Get(), POLLOUT, deadline, stop)) {
      return false;
    }
  }
  return true;
}

StreamSocket::Received StreamSocket::Receive(std::span<char> buffer, Deadline deadline, std::stop_token stop) const {
  while (WaitForEvents(socket_.Get(), POLLIN, deadline, stop)) {
    const ssize_t size = ::recv(socket_.Get(), buffer.data(), buffer.size(), MSG_DONTWAIT);
    if (size >= 0) return {.size = static_cast<std::size_t>(size)};
    if (errno != EAGAIN) return {.error = errno};
  }
  return {.error = ETIMEDOUT};
}

bool StreamSocket::HasInput() const {
  char byte = 0;
  return ::recv(socket_.Get(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) >= 0 || errno != EAGAIN;
}

void StreamSocket::LimitSendBuffer(int bytes) const {
  SetOption(socket_.Get(), SOL_SOCKET, SO_SNDBUF, bytes);
}

void StreamSocket::Shutdown() const {
  ::shutdown(socket_.Get(), SHUT_RDWR);
}

TcpListener::TcpListener(std::uint16_t port, int backlog, in_addr address)
    : socket_(::socket(AF_INET, SOCK_STREAM | kSocketFlags, 0)) {
  if (socket_) {
    SetOption(socket_.Get(), SOL_SOCKET, SO_REUSEADDR, 1);
    const sockaddr_in local = Endpoint(address, port);
    is_bound_ = ::bind(socket_.Get(), reinterpret_cast<const sockaddr*>(&local), sizeof local) == 0;
  }
  if (!is_bound_ || ::listen(socket_.Get(), backlog) != 0) error_ = errno;
}

std::optional<TcpSocket> TcpListener::Accept() const {
  sockaddr_in peer{};
  socklen_t size = sizeof peer;
  FileDescriptor socket(::accept4(socket_.Get(), reinterpret_cast<sockaddr*>(&peer), &size, kSocketFlags));
  if (!socket) return std::nullopt;
  return TcpSocket(std::move(socket), peer);
}

}  // namespace qelora::platform
