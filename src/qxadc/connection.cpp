#include "qxadc/connection.h"

#include <poll.h>

#include <cerrno>
#include <chrono>
#include <thread>

#include "platform/folders.h"
#include "platform/named_mutex.h"
#include "platform/network.h"
#include "platform/program.h"

namespace qelora::qxadc {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// Longer than a module's slowest command.
constexpr auto kPatience = 20s;
constexpr auto kStartPollInterval = 2ms;
/// A new host may be found, used and left by another process before its starter gets to it.
constexpr int kMostStarts = 3;

/// False when the time ran out before a packet or the connection's end came.
bool WaitForPacket(int socket, Clock::time_point deadline) {
  return platform::WaitForEvents(socket, POLLIN, deadline, {});
}

}  // namespace

std::unique_ptr<Connection> Connection::Attach() {
  platform::FileDescriptor socket = ConnectToHost();
  if (!socket || !WaitForPacket(socket.Get(), Clock::now() + kPatience)) return nullptr;
  Reply greeting;
  platform::FileDescriptor file;
  if (!ReceivePacket(socket.Get(), &greeting, sizeof greeting, &file)) return nullptr;
  auto table = SharedMemory::Map(std::move(file), sizeof(ModuleTable));
  return table ? std::make_unique<Connection>(std::move(socket), std::move(*table)) : nullptr;
}

std::unique_ptr<Connection> Connection::AttachOrStart() {
  if (platform::RuntimeFolder().isEmpty()) return nullptr;
  const auto deadline = Clock::now() + kPatience;
  // Of those who come together only one starts a host. Attaching needs no turn, so a stalled holder keeps nobody out.
  std::optional<platform::NamedMutex> turn;
  std::optional<qint64> host;
  for (int starts = 0; Clock::now() < deadline; std::this_thread::sleep_for(kStartPollInterval)) {
    if (!turn) turn = platform::NamedMutex::TryLock("QxHostStart");
    if (auto connection = Attach()) return connection;
    if (!turn || (host && platform::IsProcessRunning(*host))) continue;
    if (++starts > kMostStarts) break;
    host = platform::StartDetached(platform::InstallFolder() + "qxhost");
  }
  return nullptr;
}

Connection::Connection(platform::FileDescriptor socket, SharedMemory table)
    : socket_(std::move(socket)), table_(std::move(table)) {}

bool Connection::IsAlive() const {
  constexpr auto kTrustedFor = 1ms;
  const Clock::time_point now = Clock::now();
  if (now < trusted_until_.load()) return true;
  pollfd watch{socket_.Get(), 0, 0};  // A hang-up is reported unasked.
  if (::poll(&watch, 1, 0) > 0) return false;
  trusted_until_ = now + kTrustedFor;
  return true;
}

void Connection::SayFarewell() const {
  if (!is_answered_) return;
  const Request request{.operation = Operation::kFarewell};
  SendPacket(socket_.Get(), &request, sizeof request);
}

Reply Connection::HungUp() {
  trusted_until_ = Clock::time_point();
  return {.status = kNotReady};
}

Reply Connection::Call(Request request, platform::FileDescriptor* descriptor) {
  const std::scoped_lock lock(call_mutex_);
  request.sequence = ++sequence_;
  is_answered_ = false;
  const auto deadline = Clock::now() + kPatience;
  while (!SendPacket(socket_.Get(), &request, sizeof request)) {
    if (errno != EAGAIN) return HungUp();
    // A host that stands still has room for a few calls only.
    if (!platform::WaitForEvents(socket_.Get(), POLLOUT, deadline, {})) return {.status = kTimeOut};
  }
  Reply reply;
  while (reply.sequence != request.sequence) {  // Passes over late replies to calls that timed out.
    if (!WaitForPacket(socket_.Get(), deadline)) return {.status = kTimeOut};
    if (!ReceivePacket(socket_.Get(), &reply, sizeof reply, descriptor)) return HungUp();
  }
  is_answered_ = true;
  return reply;
}

}  // namespace qelora::qxadc
