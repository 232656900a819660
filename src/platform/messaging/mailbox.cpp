#include "platform/messaging/mailbox.h"

#include <sys/epoll.h>
#include <sys/socket.h>

#include <QThread>
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>

#include "platform/messaging/envelope.h"

namespace qelora::platform {
namespace {

/// Bounds the descriptors that a long queue takes at one time.
constexpr int kMostAcceptedAtOnce = 64;

std::mutex mailboxes_mutex;
std::vector<Mailbox*> mailboxes;

bool IsWellFormed(const Envelope& envelope) {
  return (envelope.kind == Envelope::kPosted || envelope.kind == Envelope::kSent) && envelope.data_bytes >= 0 &&
         envelope.data_bytes <= kMostMessageBytes;
}

}  // namespace

Mailbox::Mailbox(const sockaddr_un& address, Window::Handler handler, QObject* parent)
    : QObject(parent),
      handler_(std::make_shared<Window::Handler>(std::move(handler))),
      listener_(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)),
      arrivals_(::epoll_create1(EPOLL_CLOEXEC)),
      notifier_(arrivals_.Get(), QSocketNotifier::Read, this) {
  is_listening_ = arrivals_ &&
                  ::bind(listener_.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                  ::listen(listener_.Get(), SOMAXCONN) == 0;
  Watch(listener_.Get(), EPOLL_CTL_ADD);
  connect(&notifier_, &QSocketNotifier::activated, this, [this] {
    Collect();
    Deliver(/*only_sent=*/false);
  });
  const std::scoped_lock lock(mailboxes_mutex);
  mailboxes.push_back(this);
}

Mailbox::~Mailbox() {
  const std::scoped_lock lock(mailboxes_mutex);
  std::erase(mailboxes, this);
}

std::vector<QPointer<Mailbox>> Mailbox::OfThisThread() {
  const std::scoped_lock lock(mailboxes_mutex);
  std::vector<QPointer<Mailbox>> own;
  for (Mailbox* mailbox : mailboxes) {
    if (mailbox->thread() == QThread::currentThread()) own.emplace_back(mailbox);
  }
  return own;
}

void Mailbox::ServeSenders() {
  Collect();
  ScheduleDelivery();
  Deliver(/*only_sent=*/true);
}

void Mailbox::Watch(int descriptor, int operation) {
  epoll_event event{.events = EPOLLIN, .data = {}};
  ::epoll_ctl(arrivals_.Get(), operation, descriptor, &event);
}

/// Accepting before reading, and reading in the order of arrival, keeps each sender's messages in order.
void Mailbox::Collect() {
  for (int accepted = 0; accepted < kMostAcceptedAtOnce; ++accepted) {
    FileDescriptor socket(::accept4(listener_.Get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket) break;
    Watch(socket.Get(), EPOLL_CTL_ADD);
    connections_.push_back({std::move(socket), {}});
  }
  for (auto connection = connections_.begin(); connection != connections_.end();) {
    connection = Read(*connection) ? connections_.erase(connection) : std::next(connection);
  }
}

/// True when the connection is done with: its message is among the letters, or it was cut short or malformed.
bool Mailbox::Read(Connection& connection) {
  const int socket = connection.socket.Get();
  QByteArray& bytes = connection.bytes;
  for (;;) {
    Envelope envelope{};
    if (bytes.size() >= qsizetype{sizeof envelope}) {
      std::memcpy(&envelope, bytes.constData(), sizeof envelope);
      if (!IsWellFormed(envelope)) break;
    }
    const qsizetype held = bytes.size();
    const qsizetype missing = sizeof envelope + envelope.data_bytes - held;
    if (missing == 0) {
      Watch(socket, EPOLL_CTL_DEL);
      letters_.push_back({{envelope.id, envelope.wparam, envelope.lparam, bytes.sliced(sizeof envelope)},
                          envelope.kind == Envelope::kSent ? std::move(connection.socket) : FileDescriptor()});
      return true;
    }
    bytes.resize(held + missing);
    const ssize_t received = ::recv(socket, bytes.data() + held, missing, 0);
    const bool must_wait = received < 0 && errno == EAGAIN;
    bytes.resize(held + std::max<ssize_t>(received, 0));
    if (must_wait) return false;
    if (received <= 0) break;
  }
  Watch(socket, EPOLL_CTL_DEL);
  return true;
}

void Mailbox::Deliver(bool only_sent) {
  const QPointer<Mailbox> alive(this);
  const std::shared_ptr<Window::Handler> handler = handler_;
  while (alive) {
    const auto next = std::ranges::find_if(letters_, [=](const Letter& letter) { return !only_sent || letter.sender; });
    if (next == letters_.end()) return;
    const Letter letter = std::move(*next);
    letters_.erase(next);
    // The handler may open a modal dialog; the remaining letters are then delivered from its event loop.
    ScheduleDelivery();
    const std::int64_t result = *handler ? (*handler)(letter.message) : 0;
    if (letter.sender) ::send(letter.sender.Get(), &result, sizeof result, MSG_NOSIGNAL);
  }
}

void Mailbox::ScheduleDelivery() {
  if (letters_.empty() || std::exchange(is_delivery_scheduled_, true)) return;
  const auto deliver = [this] {
    is_delivery_scheduled_ = false;
    Deliver(/*only_sent=*/false);
  };
  QMetaObject::invokeMethod(this, deliver, Qt::QueuedConnection);
}

}  // namespace qelora::platform
