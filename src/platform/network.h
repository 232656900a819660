#pragma once

// IPv4 sockets for worker threads: every call that waits can be stopped.

#include <netinet/in.h>
#include <poll.h>

#include <QByteArrayView>
#include <QString>
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>

#include "platform/file_descriptor.h"

namespace qelora::platform {

using Deadline = std::chrono::steady_clock::time_point;
inline constexpr Deadline kNoDeadline = Deadline::max();

inline Deadline DeadlineIn(std::chrono::milliseconds time) {
  return std::chrono::steady_clock::now() + time;
}

/// Waits until one of the descriptors is ready, and fills in their `revents`. False after a stop, and when none is
/// ready by the deadline. It looks even when that has passed: a process that was suspended finds what came meanwhile.
bool WaitForAny(std::span<pollfd> descriptors, Deadline deadline, std::stop_token stop);
bool WaitForEvents(int descriptor, short events, Deadline deadline, std::stop_token stop);

/// The first address of a name or a dotted address. It takes as long as the name service does.
std::optional<in_addr> ResolveHost(const QString& host);

QString ToString(in_addr address);

/// Who holds one of a server's places.
struct Occupant {
  in_addr_t host = INADDR_ANY;  ///< That is nobody.
  int arrival = 0;              ///< Later ones have higher numbers.
  bool is_silent = false;       ///< What was sent last has not been acknowledged for seconds.
};

/// The place for a newcomer: a free one, a silent one of its own computer, which has probably crashed and is back, or
/// the oldest of a computer that keeps at least two more than the newcomer's has. So no computer alone can lock the
/// others out.
std::optional<int> SlotFor(in_addr_t newcomer, std::span<const Occupant> occupants);

/// The system itself holds on to a TCP connection whose peer is gone without a word for hours. This ends it once the
/// peer has taken nothing for so long, and asks after each period of silence whether it is still there.
void EndWhenPeerIsGone(int socket, std::chrono::seconds keep_alive_period, std::chrono::milliseconds longest_outage);

/// A failure as Windows Sockets numbers and names it, which is how the programs' messages show it.
struct SocketError {
  int number;        ///< such as 10061
  const char* name;  ///< such as "WSAECONNREFUSED"
};

/// Of an errno. One that has no counterpart keeps its number, and its name is null.
SocketError ToSocketError(int error);

/// One end of a connection that carries a stream of bytes. One thread may send while another receives.
class StreamSocket {
 public:
  explicit StreamSocket(FileDescriptor socket) : socket_(std::move(socket)) {}

  int Descriptor() const { return socket_.Get(); }

  /// Sends all the bytes. After a stop or the deadline it sends only what needs no waiting. `more` holds a short head
  /// back until the next call, so that the two leave together.
  bool Send(QByteArrayView bytes, std::stop_token stop, bool more = false, Deadline deadline = kNoDeadline) const;

  struct Received {
    std::size_t size = 0;
    int error = 0;  ///< With no bytes: 0 when the peer has closed, ETIMEDOUT at the deadline or a stop, or another.
  };

  /// Waits for bytes and takes those that have come.
  Received Receive(std::span<char> buffer, Deadline deadline, std::stop_token stop) const;

  /// Whether bytes or a hang-up wait. Unlike poll, it also sees what arrived while another thread is inside `Send`.
  bool HasInput() const;

  /// Ends the connection for the peer and for every thread that uses it.
  void Shutdown() const;

  /// Keeps what the system holds for a slow peer to about so much.
  void LimitSendBuffer(int bytes) const;

 protected:
  FileDescriptor socket_;
};

class TcpSocket : public StreamSocket {
 public:
  /// Empty after a failure, whose cause errno then holds: ETIMEDOUT at the deadline or a stop.
  static std::optional<TcpSocket> Connect(in_addr address, std::uint16_t port, Deadline deadline, std::stop_token stop);

  /// False when the peer's computer has not answered for half a minute. The connection survives an outage of a quarter
  /// of an hour, unless `LimitOutage` says otherwise.
  bool HasPeer() const;
  /// Whether the peer's computer has left something unanswered for 5 s.
  bool IsPeerSilent() const;
  /// For how long the peer may take nothing, be it away or only not reading, before the connection fails.
  void LimitOutage(std::chrono::milliseconds longest) const;

  in_addr PeerAddress() const { return peer_.sin_addr; }
  std::uint16_t PeerPort() const { return ntohs(peer_.sin_port); }

 private:
  friend class TcpListener;
  TcpSocket(FileDescriptor socket, sockaddr_in peer);

  sockaddr_in peer_;
};

class TcpListener {
 public:
  /// By default it listens on all local addresses.
  TcpListener(std::uint16_t port, int backlog, in_addr address = {INADDR_ANY});

  /// 0, or the system's reason why it does not listen.
  int Error() const { return error_; }
  /// Whether it got as far as taking the port.
  bool IsBound() const { return is_bound_; }
  int Descriptor() const { return socket_.Get(); }

  /// Does not wait.
  std::optional<TcpSocket> Accept() const;

 private:
  FileDescriptor socket_;
  bool is_bound_ = false;
  int error_ = 0;
};

}  // namespace qelora::platform
