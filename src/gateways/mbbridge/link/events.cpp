#include "gateways/mbbridge/link/events.h"

#include <sys/socket.h>

namespace qelora::mbbridge {

timeval ToTimeval(std::chrono::milliseconds time) {
  return {time.count() / 1000, time.count() % 1000 * 1000};
}

LoopEvent::LoopEvent(event_base* loop, std::function<void()> call)
    : call_(std::move(call)), event_(evtimer_new(loop, &Dispatch, this), &event_free) {}

LoopEvent::LoopEvent(event_base* loop, int descriptor, std::function<void()> call)
    : call_(std::move(call)), event_(event_new(loop, descriptor, EV_READ | EV_PERSIST, &Dispatch, this), &event_free) {
  event_add(event_.get(), nullptr);
}

void LoopEvent::Start(std::chrono::milliseconds delay) {
  const timeval time = ToTimeval(delay);
  event_add(event_.get(), &time);
}

void LoopEvent::Pause() {
  event_del(event_.get());
}

void LoopEvent::Resume() {
  event_add(event_.get(), nullptr);
}

bool LoopEvent::IsStarted() const {
  return evtimer_pending(event_.get(), nullptr) != 0;
}

void LoopEvent::Dispatch(evutil_socket_t, short, void* self) {
  const std::function<void()> outlives_event = static_cast<LoopEvent*>(self)->call_;
  outlives_event();
}

sockaddr_in SocketAddress(in_addr address, std::uint16_t port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = address, .sin_zero = {}};
}

platform::FileDescriptor BoundSocket(int type, in_addr address, std::uint16_t port) {
  platform::FileDescriptor socket(::socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  const sockaddr_in local = SocketAddress(address, port);
  if (evutil_make_listen_socket_reuseable(socket.Get()) != 0 ||
      ::bind(socket.Get(), reinterpret_cast<const sockaddr*>(&local), sizeof local) != 0) {
    return {};
  }
  return socket;
}

}  // namespace qelora::mbbridge
