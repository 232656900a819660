#include "platform/window.h"

#include <poll.h>
#include <sys/socket.h>

#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QtEndian>
#include <cerrno>
#include <limits>

#include "platform/bytes.h"
#include "platform/messaging/envelope.h"
#include "platform/messaging/mailbox.h"
#include "platform/messaging/window_table.h"

namespace qelora::platform {
namespace {

constexpr std::uint32_t kFirstRegisteredMessage = 0x40000000;

std::vector<WindowInfo> AllWindows() {
  const auto table = WindowTable::Current();
  return table ? table->List() : std::vector<WindowInfo>();
}

FileDescriptor ConnectTo(WindowId window) {
  const auto table = WindowTable::Current();
  if (!table || window == kNoWindow) return {};
  const sockaddr_un address = table->AddressOf(window);
  FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (::connect(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return {};
  return socket;
}

QByteArray Seal(const Message& message, std::uint32_t kind) {
  const Envelope envelope{kind, message.id, message.wparam, message.lparam, message.data.size()};
  return BytesOf(envelope).toByteArray() + message.data;
}

/// Waits until the socket is ready, serving this thread's windows meanwhile. False when the time ran out.
bool ServeUntilReady(int socket, short events, const QDeadlineTimer& deadline) {
  for (;;) {
    for (const QPointer<Mailbox>& mailbox : Mailbox::OfThisThread()) {
      if (mailbox) mailbox->ServeSenders();
    }
    std::vector<pollfd> watched{{socket, events, 0}};
    for (const QPointer<Mailbox>& mailbox : Mailbox::OfThisThread()) {
      watched.push_back({mailbox->Descriptor(), POLLIN, 0});
    }
    ::poll(watched.data(), watched.size(), std::min<qint64>(deadline.remainingTime(), std::numeric_limits<int>::max()));
    if (watched.front().revents != 0) return true;
    if (deadline.hasExpired()) return false;
  }
}

}  // namespace

Message CopyData(WindowId sender, std::int64_t code, QByteArray data) {
  return {WM_COPYDATA, sender, code, std::move(data)};
}

std::uint32_t RegisterWindowMessage(const QString& name) {
  const QByteArray digest = QCryptographicHash::hash(name.toCaseFolded().toUtf8(), QCryptographicHash::Sha256);
  return kFirstRegisteredMessage + qFromLittleEndian<std::uint32_t>(digest.constData()) % kFirstRegisteredMessage;
}

Window::Window(const QString& title, Handler handler, WindowId parent_window) : entry_(WindowEntry::Claim()) {
  if (!entry_) return;
  mailbox_ = std::make_unique<Mailbox>(entry_->Address(), std::move(handler), this);
  if (!mailbox_->IsListening()) {
    mailbox_.reset();
    entry_.reset();
    return;
  }
  entry_->SetTitle(title);
  entry_->SetParent(parent_window);
  entry_->Publish();
}

Window::~Window() = default;

WindowId Window::Id() const {
  return entry_ ? entry_->Id() : kNoWindow;
}

void Window::SetTitle(const QString& title) {
  if (entry_) entry_->SetTitle(title);
}

void Window::SetParentWindow(WindowId parent_window) {
  if (entry_) entry_->SetParent(parent_window);
}

bool IsWindow(WindowId window) {
  const auto table = WindowTable::Current();
  return table && table->IsAlive(window);
}

std::optional<WindowInfo> DescribeWindow(WindowId window) {
  for (const WindowInfo& info : AllWindows()) {
    if (info.id == window) return info;
  }
  return std::nullopt;
}

std::vector<WindowInfo> EnumWindows() {
  std::vector<WindowInfo> windows = AllWindows();
  std::erase_if(windows, [](const WindowInfo& window) { return window.parent != kNoWindow; });
  return windows;
}

WindowId FindWindow(const QString& title) {
  for (const WindowInfo& window : EnumWindows()) {
    if (window.title == title) return window.id;
  }
  return kNoWindow;
}

bool PostMessage(WindowId window, const Message& message) {
  const FileDescriptor socket = ConnectTo(window);
  const QByteArray bytes = Seal(message, Envelope::kPosted);
  return socket && ::send(socket.Get(), bytes.constData(), bytes.size(), MSG_NOSIGNAL) == bytes.size();
}

void BroadcastMessage(const Message& message) {
  for (const WindowInfo& window : EnumWindows()) PostMessage(window.id, message);
}

std::optional<std::int64_t> SendMessage(WindowId window, const Message& message, std::chrono::milliseconds timeout) {
  const QDeadlineTimer deadline(timeout);
  const FileDescriptor socket = ConnectTo(window);
  if (!socket) return std::nullopt;

  const QByteArray bytes = Seal(message, Envelope::kSent);
  for (QByteArrayView rest = bytes; !rest.isEmpty();) {
    const ssize_t written = ::send(socket.Get(), rest.data(), rest.size(), MSG_NOSIGNAL);
    if (written >= 0) {
      rest = rest.sliced(written);
    } else if (errno != EAGAIN || !ServeUntilReady(socket.Get(), POLLOUT, deadline)) {
      return std::nullopt;
    }
  }

  std::int64_t result = 0;
  if (!ServeUntilReady(socket.Get(), POLLIN, deadline)) return std::nullopt;
  if (::recv(socket.Get(), &result, sizeof result, 0) != sizeof result) return std::nullopt;
  return result;
}

}  // namespace qelora::platform
