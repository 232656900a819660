#include "server/qxhost/stop_process.h"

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

#include "platform/folders.h"
#include "platform/network.h"
#include "platform/program.h"
#include "platform/thread_priority.h"
#include "qxadc/protocol.h"
#include "server/qxhost/at_once.h"

namespace qelora::qxhost {

/// What crosses the socket, with the connection unless there is nothing to keep.
struct StopProcess::Note {
  const drivers::link::Slot* slot = nullptr;  ///< Null for one about the host.
  bool keeps_host = false;
  int bytes = 0;
  char stop[1024]{};
};

namespace {

/// For a module whose stop waits behind samples.
constexpr std::chrono::seconds kPatience{3};
/// One that has been silent for so long has answered, and sends no more samples.
constexpr std::chrono::milliseconds kSilence{500};
/// One that ends sooner would do so again and again.
constexpr std::chrono::seconds kShortestHostLife{1};
constexpr int kIgnoredSignals[] = {SIGTERM, SIGINT, SIGHUP};

/// The connection must not end before the module has read it all, and bytes that are left unread would end it at once.
void SendStop(const platform::StreamSocket& connection, QByteArrayView stop) {
  const platform::Deadline deadline = platform::DeadlineIn(kPatience);
  if (!connection.Send(stop, {}, false, deadline)) return;
  std::array<char, 1 << 16> unwanted;
  while (platform::DeadlineIn({}) < deadline &&
         connection.Receive(unwanted, platform::DeadlineIn(kSilence), {}).size > 0) {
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

  struct Kept {
    platform::StreamSocket connection;
    QByteArrayView Stop() const { return {note.stop, note.bytes}; }
    Note note;
  };
  std::map<const drivers::link::Slot*, Kept> kept;
  std::optional<platform::Deadline> keeps_host_from;
  Note note;
  for (platform::FileDescriptor connection; qxadc::ReceivePacket(STDIN_FILENO, &note, sizeof note, &connection);) {
    if (!note.slot) {
      keeps_host_from.reset();
      if (note.keeps_host) keeps_host_from = platform::DeadlineIn(kShortestHostLife);
    }
    kept.erase(note.slot);
    if (connection) kept.emplace(note.slot, Kept{platform::StreamSocket(std::move(connection)), note});
  }
  if (keeps_host_from && platform::DeadlineIn({}) > *keeps_host_from) StartHost();
  ForAllAtOnce(kept, [](const auto& entry) { SendStop(entry.second.connection, entry.second.Stop()); });
  return 0;
}

StopProcess::~StopProcess() {
  if (keeps_host_) Tell({});
}

void StopProcess::Keep(const drivers::link::Slot& slot, int connection, QByteArrayView stop) {
  Note note{.slot = &slot, .bytes = static_cast<int>(std::min<qsizetype>(stop.size(), sizeof note.stop))};
  std::copy_n(stop.data(), note.bytes, note.stop);
  Tell(note, connection);
}

void StopProcess::Drop(const drivers::link::Slot& slot) {
  const Note note{.slot = &slot};
  const std::scoped_lock lock(mutex_);
  if (socket_) qxadc::SendPacket(socket_.Get(), &note, sizeof note);
}

void StopProcess::KeepHost() {
  if (!std::exchange(keeps_host_, true)) Tell({.keeps_host = true});
}

void StopProcess::Tell(const Note& note, int connection) {
  const std::scoped_lock lock(mutex_);
  if (socket_ && (qxadc::SendPacket(socket_.Get(), &note, sizeof note, connection) || errno == EAGAIN)) return;
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return;
  socket_ = platform::FileDescriptor(ends[0]);
  const platform::FileDescriptor its_end(ends[1]);
  platform::StartDetached(platform::InstallFolder() + "qxhost", {kArgument}, its_end);
  qxadc::SendPacket(socket_.Get(), &note, sizeof note, connection);
}

}  // namespace qelora::qxhost
