#include "activex/unit/link.h"

#include <fcntl.h>

#include <algorithm>

#include "activex/unit/unit_messages.h"

namespace qelora::unit {
namespace {

constexpr std::size_t kMostPayloadBytes = kMostValues * sizeof(float);
constexpr qint64 kMostUnsentBytes = 2 * kMostPayloadBytes;
constexpr qint64 kHeaderBytes = sizeof(MessageHeader);

}  // namespace

std::vector<float> Message::Floats() const {
  std::vector<float> values(payload.size() / sizeof(float));
  std::copy_n(payload.constData(), values.size() * sizeof(float), reinterpret_cast<char*>(values.data()));
  return values;
}

Link::Link(int descriptor, QObject* parent) : QObject(parent) {
  // A program that this one starts must not keep the link open.
  fcntl(descriptor, F_SETFD, FD_CLOEXEC);
  socket_.setSocketDescriptor(descriptor);
  // Queued, because a socket announces nothing more while a receiver of its signal runs an event loop.
  connect(&socket_, &QLocalSocket::readyRead, this, &Link::ReadMessages, Qt::QueuedConnection);
  connect(&socket_, &QLocalSocket::disconnected, this, &Link::Closed, Qt::QueuedConnection);
}

bool Link::IsOpen() const {
  return socket_.state() == QLocalSocket::ConnectedState;
}

bool Link::Send(MessageHeader header, std::span<const std::byte> payload) {
  if (!IsOpen() || payload.size() > kMostPayloadBytes || socket_.bytesToWrite() > kMostUnsentBytes) return false;
  header.payload_bytes = payload.size();
  socket_.write(reinterpret_cast<const char*>(&header), kHeaderBytes);
  socket_.write(reinterpret_cast<const char*>(payload.data()), std::ssize(payload));
  socket_.flush();
  return true;
}

void Link::Close() {
  blockSignals(true);
  socket_.flush();
  socket_.abort();
}

void Link::ReadMessages() {
  Message message{};
  while (socket_.isOpen() && socket_.peek(reinterpret_cast<char*>(&message.header), kHeaderBytes) == kHeaderBytes) {
    if (message.header.payload_bytes > kMostPayloadBytes) {
      socket_.abort();
      return;
    }
    const auto payload_bytes = static_cast<qint64>(message.header.payload_bytes);
    if (socket_.bytesAvailable() < kHeaderBytes + payload_bytes) return;
    socket_.skip(kHeaderBytes);
    message.payload = socket_.read(payload_bytes);
    emit Received(message);
  }
}

}  // namespace qelora::unit
