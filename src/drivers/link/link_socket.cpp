#include "drivers/link/link_socket.h"

#include <cerrno>

namespace qelora::drivers::link {

void LinkSocket::AbortLink() {
  const std::scoped_lock lock(mutex_);
  attempt_.request_stop();
  if (socket_) socket_->Shutdown();
}

std::jthread LinkSocket::AbortLinkAfter(platform::Clock::Duration time, const platform::Clock& clock) {
  return std::jthread([=, this, &clock](const std::stop_token& is_over) {
    if (clock.SleepFor(time, is_over)) AbortLink();
  });
}

void LinkSocket::CloseStreams() {
  AbortLink();
  const std::scoped_lock lock(mutex_);
  socket_.reset();
}

bool LinkSocket::SendBytes(QByteArrayView bytes, platform::Deadline deadline) {
  const auto socket = Current();
  if (!socket) return false;
  const std::unique_lock turn(send_mutex_, deadline);
  if (turn && socket->Send(bytes, {}, false, deadline)) return true;
  socket->Shutdown();
  return false;
}

bool LinkSocket::ReceiveBytes(std::span<char> buffer) {
  while (!buffer.empty()) {
    const std::optional<std::size_t> size = ReceiveSome(buffer);
    if (!size) return false;
    buffer = buffer.subspan(*size);
  }
  return true;
}

std::optional<std::size_t> LinkSocket::ReceiveSome(std::span<char> buffer, const std::stop_token& wake) {
  const auto socket = Current();
  if (!socket) return std::nullopt;
  const auto [size, error] = socket->Receive(buffer, platform::kNoDeadline, wake);
  return size > 0 || (error == ETIMEDOUT && wake.stop_requested()) ? std::optional(size) : std::nullopt;
}

bool LinkSocket::HasInput() {
  const auto socket = Current();
  return !socket || socket->HasInput();
}

void LinkSocket::Lend(const std::function<void(int)>& use) {
  if (const auto socket = Current()) use(socket->Descriptor());
}

void LinkSocket::LimitSendBuffer(int bytes) {
  if (const auto socket = Current()) socket->LimitSendBuffer(bytes);
}

std::stop_token LinkSocket::BeginAttempt(const std::stop_token& closing) {
  CloseStreams();
  const std::scoped_lock lock(mutex_);
  if (!closing.stop_requested()) attempt_ = std::stop_source();
  return attempt_.get_token();
}

bool LinkSocket::Adopt(platform::StreamSocket socket) {
  const std::scoped_lock lock(mutex_);
  if (attempt_.stop_requested()) return false;
  socket_ = std::make_shared<platform::StreamSocket>(std::move(socket));
  return true;
}

std::shared_ptr<const platform::StreamSocket> LinkSocket::Current() {
  const std::scoped_lock lock(mutex_);
  return socket_;
}

}  // namespace qelora::drivers::link
