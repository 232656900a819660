#include "server/qxhost/service.h"

#include <sys/socket.h>

#include <QTimer>
#include <atomic>
#include <system_error>

#include "platform/network.h"
#include "platform/waiting.h"
#include "qxadc/shared_memory.h"
#include "server/qxhost/at_once.h"

namespace qelora::qxhost {
namespace {

constexpr std::chrono::seconds kWaitForFirstUser{20};
/// From a user's end to that of its last request, which usually is at once.
constexpr std::chrono::milliseconds kPatienceForLastRequest{100};

/// Such as a farewell.
bool HasUnreadPacket(int socket) {
  char byte = 0;
  return ::recv(socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
}

/// Each block is a request of its own, so that other users get their turns in between.
qxadc::Status ReceiveFileBlocks(HostedModule& module, UserId user, qxadc::ReplyRun& run) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(50);
  const qxadc::Request request{.operation = qxadc::Operation::kReceive};
  while (true) {
    const qxadc::Reply reply = module.Serve(request, user);
    if (reply.status != qxadc::kOk) return reply.status;
    run.replies[run.count++] = reply.command;
    const bool is_over = run.count == qxadc::kMostRepliesInRun || std::chrono::steady_clock::now() >= end;
    if (is_over || !qxadc::IsFileBlock(reply.command)) return qxadc::kOk;
  }
}

bool AnswerWithFileBlocks(HostedModule& module, std::uint64_t sequence, UserId user, int socket) {
  qxadc::Reply reply{.sequence = sequence, .status = qxadc::kNoMapping};
  std::optional<qxadc::SharedMemory> run;
  try {
    run = qxadc::SharedMemory::Create(sizeof(qxadc::ReplyRun));
  } catch (const std::system_error&) {
    return qxadc::SendPacket(socket, &reply, sizeof reply);
  }
  reply.status = ReceiveFileBlocks(module, user, *run->As<qxadc::ReplyRun>());
  return qxadc::SendPacket(socket, &reply, sizeof reply, run->Descriptor());
}

}  // namespace

Service::Service(Rack& rack, Links& links, platform::FileDescriptor listener)
    : rack_(rack), links_(links), listener_(std::move(listener)), notifier_(listener_.Get(), QSocketNotifier::Read) {
  connect(&notifier_, &QSocketNotifier::activated, this, &Service::AcceptUsers);
  QTimer::singleShot(kWaitForFirstUser, this, &Service::CheckUse);
}

Service::~Service() {
  qxadc::RemoveHostSocket();
  for (const auto& [_, user] : users_) ::shutdown(user.socket.Get(), SHUT_RDWR);
}

void Service::AcceptUsers() {
  while (platform::FileDescriptor socket{::accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC)}) {
    const UserId user = ++last_user_;
    std::jthread thread(&Service::Serve, this, user, socket.Get());
    users_.emplace(user, User{std::move(socket), std::move(thread)});
  }
}

void Service::Serve(UserId user, int socket) {
  const qxadc::Reply greeting;
  bool connected = qxadc::SendPacket(socket, &greeting, sizeof greeting, rack_.TableDescriptor());
  std::atomic<bool> ends_in_order = false;
  std::jthread watch([&](const std::stop_token& is_over) {
    // A request may wait long for its module, and nobody controls any longer what the user has left on meanwhile.
    const bool has_ended = platform::WaitForEvents(socket, POLLRDHUP, platform::kNoDeadline, is_over) &&
                           platform::SleepUnlessStopped(kPatienceForLastRequest, is_over);
    if (has_ended && !ends_in_order && !HasUnreadPacket(socket)) Forget(user);
  });
  for (qxadc::Request request; connected && qxadc::ReceivePacket(socket, &request, sizeof request);) {
    ends_in_order = request.operation == qxadc::Operation::kFarewell;
    connected = Answer(request, user, socket);
  }
  watch = {};
  Forget(user);
  QMetaObject::invokeMethod(this, [this, user] {
    users_.erase(user);
    CheckUse();
  });
}

void Service::Forget(UserId user) {
  std::vector<std::shared_ptr<HostedModule>> modules = rack_.Modules();
  // The end of a link also switches its module off.
  std::erase_if(modules, [&](const auto& module) { return links_.Owns(module->GetAddress(), user); });
  const std::jthread closing([&] { links_.Forget(user); });
  ForAllAtOnce(modules, [=](const auto& module) { module->Forget(user); });
}

bool Service::Answer(const qxadc::Request& request, UserId user, int socket) {
  if (request.operation == qxadc::Operation::kLink) {
    const qxadc::Reply reply{.sequence = request.sequence};
    return qxadc::SendPacket(socket, &reply, sizeof reply, links_.Serve(request, user).Get());
  }
  if (request.operation == qxadc::Operation::kFarewell) {
    ForAllAtOnce(rack_.Modules(), [=](const auto& module) { module->KeepSwitched(user); });
    return true;
  }
  const auto module = rack_.Find(request.address);
  if (module && request.operation == qxadc::Operation::kReceiveFileBlocks) {
    return AnswerWithFileBlocks(*module, request.sequence, user, socket);
  }
  qxadc::Reply reply = module ? module->Serve(request, user) : qxadc::Reply{.status = qxadc::kNotReady};
  reply.sequence = request.sequence;
  const bool with_ring = request.operation == qxadc::Operation::kGetBuffer && reply.status == qxadc::kOk;
  return qxadc::SendPacket(socket, &reply, sizeof reply, with_ring ? module->RingDescriptor(request.side) : -1);
}

void Service::CheckUse() {
  AcceptUsers();
  if (!users_.empty()) return;
  notifier_.setEnabled(false);  // Whoever comes from now on starts the next host.
  emit Unused();
}

}  // namespace qelora::qxhost
