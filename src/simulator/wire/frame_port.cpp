#include "simulator/wire/frame_port.h"

#include <sys/socket.h>

#include <cerrno>

namespace qelora::simulator {

void FramePort::Open(platform::StreamSocket socket) {
  Close();
  socket_ = std::move(socket);
}

void FramePort::Close() {
  socket_.reset();
  input_.clear();
  output_.clear();
}

bool FramePort::Fill() {
  if (!socket_) return false;
  const qsizetype had = input_.size();
  if (had == frame_bytes_) {
    // What follows a frame that waits is not read, so the connection's end must be asked for.
    if (platform::WaitForEvents(socket_->Descriptor(), POLLRDHUP, {}, {})) Close();
    return IsOpen();
  }
  input_.resize(frame_bytes_);
  const ssize_t size = ::recv(socket_->Descriptor(), input_.data() + had, frame_bytes_ - had, MSG_DONTWAIT);
  const bool has_ended = size == 0 || (size < 0 && errno != EAGAIN);
  input_.resize(had + std::max<ssize_t>(size, 0));
  if (has_ended) Close();
  return input_.size() == frame_bytes_;
}

void FramePort::Write(QByteArrayView bytes) {
  if (socket_) output_.append(bytes);
}

void FramePort::Flush() {
  if (output_.isEmpty()) return;
  const ssize_t size = ::send(socket_->Descriptor(), output_.constData(), output_.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  if (size < 0 && errno != EAGAIN) Close();
  if (size > 0) output_.remove(0, size);
}

bool FramePort::HasRoom() const {
  constexpr qsizetype kMostWaitingBytes = 1 << 18;
  return output_.size() < kMostWaitingBytes;
}

pollfd FramePort::Watch() const {
  const int events = POLLRDHUP | (input_.size() < frame_bytes_ ? POLLIN : 0) | (output_.isEmpty() ? 0 : POLLOUT);
  return {socket_ ? socket_->Descriptor() : -1, static_cast<short>(events), 0};
}

}  // namespace qelora::simulator
