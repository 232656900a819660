#include "activex/unit/link.h"

#include <fcntl.h>

#include "activex/unit/unit_messages.h"
#include "platform/bytes.h"

namespace qelora::unit {
namespace {

constexpr qint64 kMostPayloadBytes = kMostValues * sizeof(float);
constexpr qint64 kMostUnsentBytes = 2 * kMostPayloadBytes;
constexpr qint64 kHeaderBytes = sizeof(MessageHeader);

}  // namespace

std::vector<float> Message::Floats() const {
  return platform::VectorFromBytes<float>(payload);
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

bool Link::Send(MessageHeader header, QByteArrayView payload) {
  if (!IsOpen() || payload.size() > kMostPayloadBytes || socket_.bytesToWrite() > kMostUnsentBytes) return false;
  header.payload_bytes = payload.size();
  for (const QByteArrayView part : {platform::BytesOf(header), payload}) socket_.write(part.data(), part.size());
  socket_.flush();
  return true;
}

void Link::Close() {
  blockSignals(true);
  socket_.flush();
  socket_.abort();
}

void Link::ReadMessages() {
  while (socket_.isOpen() && socket_.bytesAvailable() >= kHeaderBytes) {
    const auto header = platform::FromBytes<MessageHeader>(socket_.peek(kHeaderBytes));
    if (header.payload_bytes > kMostPayloadBytes) {
      socket_.abort();
      return;
    }
    const auto payload_bytes = static_cast<qint64>(header.payload_bytes);
    if (socket_.bytesAvailable() < kHeaderBytes + payload_bytes) return;
    socket_.skip(kHeaderBytes);
    emit Received({header, socket_.read(payload_bytes)});
  }
}

}  // namespace qelora::unit
