#include "server/qxhost/stop_process.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QFile>
#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <map>
#include <optional>
#include <utility>

#include "drivers/ethlink/client_socket.h"
#include "platform/folders.h"
#include "platform/network.h"
#include "platform/program.h"
#include "platform/thread_priority.h"
#include "qxadc/protocol.h"
#include "server/qxhost/at_once.h"

namespace qelora::qxhost {

namespace {

/// For a module whose stop waits behind samples.
constexpr std::chrono::seconds kPatience{3};
/// One that has been silent for so long has answered, and sends no more samples.
constexpr std::chrono::milliseconds kSilence{500};
/// One that ends sooner would do so again and again.
constexpr std::chrono::seconds kShortestHostLife{1};
constexpr int kIgnoredSignals[] = {SIGTERM, SIGINT, SIGHUP};

/// More is a card's file.
constexpr std::size_t kMostBytesOfAnswers = 16 * 1024;

/// Empty for a module that is not on the Ethernet.
std::optional<sockaddr_in> NetworkPeer(int socket) {
  sockaddr_in peer{};
  socklen_t size = sizeof peer;
  const bool is_known = ::getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size) == 0;
  return is_known && peer.sin_family == AF_INET ? std::optional(peer) : std::nullopt;
}

/// The connection must not end before the module has read it all, and bytes that are left unread would end it at once.
void SendStop(platform::FileDescriptor socket, QByteArrayView stop) {
  const std::optional<sockaddr_in> module = NetworkPeer(socket.Get());
  std::optional connection = platform::StreamSocket(std::move(socket));
  const platform::Deadline deadline = platform::DeadlineIn(kPatience);
  if (!connection->Send(stop, {}, false, deadline)) return;
  std::array<char, 1 << 16> unwanted;
  std::size_t size = 0;
  for (std::size_t total = 0; platform::DeadlineIn({}) < deadline; total += size) {
    if (module && total > kMostBytesOfAnswers) {
      connection.reset();
      return drivers::ethlink::CClntSocket().StopAnew(ntohs(module->sin_port),
                                                      platform::ToString(module->sin_addr).toStdString(), stop);
    }
    size = connection->Receive(unwanted, platform::DeadlineIn(kSilence), {}).size;
    if (size == 0) return;
  }
}

/// In real time from its first instruction, which `platform::StartDetached` would take from it: outputs wait for it.
void StartHost() {
  const QByteArray path = QFile::encodeName(platform::InstallFolder() + "qxhost");
  if (::fork() != 0) return;
  for (const int signal : kIgnoredSignals) ::signal(signal, SIG_DFL);
  ::setsid();
  ::dup2(STDOUT_FILENO, STDIN_FILENO);
  ::execl(path.constData(), path.constData(), nullptr);
  ::_exit(1);
}

}  // namespace

int StopProcess::Run() {
  // A session that ends sends these to all its processes. This one ends after its host.
  for (const int signal : kIgnoredSignals) ::signal(signal, SIG_IGN);
  ::prctl(PR_SET_NAME, "stopkeeper");
  platform::RaiseThreadPriority();

  std::map<const drivers::link::Slot*, Kept> kept;
  std::optional<platform::Deadline> keeps_host_from;
  Note note;
  for (platform::FileDescriptor connection; qxadc::ReceivePacket(STDIN_FILENO, &note, sizeof note, &connection);) {
    if (!note.slot) {
      keeps_host_from.reset();
      if (note.keeps_host) keeps_host_from = platform::DeadlineIn(kShortestHostLife);
    }
    kept.erase(note.slot);
    if (connection) kept.emplace(note.slot, Kept{std::move(connection), note});
  }
  if (keeps_host_from && platform::DeadlineIn({}) > *keeps_host_from) StartHost();
  ForAllAtOnce(kept, [](auto& entry) {
    const Note& note = entry.second.note;
    SendStop(std::move(entry.second.connection), {note.stop, note.bytes});
  });
  return 0;
}

StopProcess::~StopProcess() {
  if (keeps_host_) Send({});
}

void StopProcess::Keep(const drivers::link::Slot& slot, int connection, QByteArrayView stop) {
  Note note{.slot = &slot, .bytes = static_cast<int>(std::min<qsizetype>(stop.size(), sizeof note.stop))};
  std::copy_n(stop.data(), note.bytes, note.stop);
  const std::scoped_lock lock(mutex_);
  Kept& kept = kept_[&slot];
  kept.note = note;
  if (!kept.connection) kept.connection = platform::FileDescriptor(::fcntl(connection, F_DUPFD_CLOEXEC, 0));
  if (!Send(note, connection)) StartAnew();
}

void StopProcess::Drop(const drivers::link::Slot& slot) {
  const std::scoped_lock lock(mutex_);
  if (kept_.erase(&slot) != 0) Send({.slot = &slot});
}

void StopProcess::KeepHost() {
  const std::scoped_lock lock(mutex_);
  if (!std::exchange(keeps_host_, true) && !Send({.keeps_host = true})) StartAnew();
}

bool StopProcess::Send(const Note& note, int connection) const {
  return socket_ && (qxadc::SendPacket(socket_.Get(), &note, sizeof note, connection) || errno == EAGAIN);
}

void StopProcess::StartAnew() {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return;
  socket_ = platform::FileDescriptor(ends[0]);
  const platform::FileDescriptor its_end(ends[1]);
  platform::StartDetached(platform::InstallFolder() + "qxhost", {kArgument}, its_end);
  if (keeps_host_) Send({.keeps_host = true});
  for (const auto& [_, kept] : kept_) Send(kept.note, kept.connection.Get());
}

}  // namespace qelora::qxhost
