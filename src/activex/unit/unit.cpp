#include "activex/unit/unit.h"

#include <sys/socket.h>
#include <unistd.h>

#include <QCoreApplication>
#include <cstdlib>

#include "activex/unit/link.h"
#include "platform/bytes.h"
#include "platform/waiting.h"

namespace qelora::unit {
namespace {

using namespace std::chrono_literals;

constexpr auto kKeepAlivePeriod = 1s;
constexpr auto kOrphanCheckPeriod = 500ms;
constexpr auto kTimeToCloseInOrder = 5s;

struct HostSocket {
  int descriptor;
  pid_t host;
};

std::optional<HostSocket> FindHostSocket() {
  for (const QString& argument : QCoreApplication::arguments().mid(1)) {
    if (!argument.startsWith(kLinkArgument)) continue;
    bool is_number = false;
    const int descriptor = argument.section('=', 1).toInt(&is_number);
    ucred peer{};
    socklen_t size = sizeof(peer);
    if (is_number && getsockopt(descriptor, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0) {
      return HostSocket{descriptor, peer.pid};
    }
  }
  return std::nullopt;
}

/// An orphan closes in order when it sees its link end. This is for one whose window no longer answers.
void EndWhenOrphaned(std::stop_token stop, pid_t host) {
  while (getppid() == host) {
    if (!platform::SleepUnlessStopped(kOrphanCheckPeriod, stop)) return;
  }
  if (platform::SleepUnlessStopped(kTimeToCloseInOrder, stop)) std::_Exit(EXIT_FAILURE);
}

}  // namespace

CDUnit::CDUnit(QObject* parent) : QObject(parent) {
  connect(&keep_alive_, &QTimer::timeout, this, [this] { link_->Send({MessageType::kKeepAlive}); });
}

CDUnit::~CDUnit() {
  Release();
}

bool CDUnit::Attach() {
  const std::optional<HostSocket> socket = FindHostSocket();
  if (!socket) return false;
  link_ = std::make_unique<Link>(socket->descriptor);
  connect(link_.get(), &Link::Received, this, &CDUnit::OnMessage);
  connect(link_.get(), &Link::Closed, this, &CDUnit::CloseRequested);
  link_->Send({MessageType::kKeepAlive});
  keep_alive_.start(kKeepAlivePeriod);
  orphan_watch_ = std::jthread(EndWhenOrphaned, socket->host);
  return true;
}

std::optional<UnitCommand> CDUnit::FetchCommand() {
  if (commands_.empty()) return std::nullopt;
  UnitCommand command = std::move(commands_.front());
  commands_.pop_front();
  return command;
}

bool CDUnit::SendResults(std::span<const float> values, int kind) {
  return link_ && link_->Send({MessageType::kResult, kind}, platform::BytesOf(values));
}

void CDUnit::Release() {
  keep_alive_.stop();
  orphan_watch_ = {};
  if (link_) link_->Close();
}

void CDUnit::OnMessage(const Message& message) {
  UnitCommand command;
  command.code = message.header.code;
  command.value = message.header.value;
  switch (message.header.type) {
    case MessageType::kValue:
      break;
    case MessageType::kText:
      command.text = QString::fromUtf8(message.payload);
      break;
    case MessageType::kArray:
      command.array = message.Floats();
      break;
    case MessageType::kShow:
      emit ShowRequested(message.header.code != 0);
      return;
    default:
      return;
  }
  commands_.push_back(std::move(command));
  emit CommandWaiting();
}

}  // namespace qelora::unit
