#include "simulator/wire/socket_device.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <utility>

namespace qelora::simulator {

SocketDevice::SocketDevice(const ModuleSpec& spec, WireFirmware::BlockLimits limits)
    : firmware_(spec, limits),
      is_down_(spec.surroundings.wire_faults.is_down),
      wake_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void SocketDevice::SetSurroundings(const Surroundings& surroundings) {
  const std::scoped_lock lock(mutex_);
  firmware_.Advance(Instant::Now());
  firmware_.SetSurroundings(surroundings);
  is_down_ = surroundings.wire_faults.is_down;
  Wake();
}

std::jthread SocketDevice::StartThread() {
  return std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void SocketDevice::Wake() const {
  ::eventfd_write(wake_.Get(), 1);
}

bool SocketDevice::HasNews(int descriptor) const {
  return std::ranges::any_of(polled_,
                             [=](const pollfd& waited) { return waited.fd == descriptor && waited.revents != 0; });
}

std::optional<qxadc::CardCommand> SocketDevice::NextReply() {
  const std::chrono::nanoseconds now = Instant::Now().monotonic;
  if (!reply_ && (reply_ = firmware_.NextReply())) {
    reply_due_ = now + (firmware_.Faults().replies == Replies::kLate ? kLateness : std::chrono::milliseconds());
  }
  return reply_ && reply_due_ <= now ? std::exchange(reply_, {}) : std::nullopt;
}

void SocketDevice::DropReplies() {
  if (!reply_) reply_ = firmware_.NextReply();
  firmware_.DropReplies();
}

bool SocketDevice::StopsAdc(const qxadc::CardCommand& request) {
  const drivers::ParameterBlock settings = drivers::AsParameters(request);
  return settings.code == drivers::Command::kSettings && settings.adc_action == drivers::Action::kStop;
}

void SocketDevice::Run(const std::stop_token& stop) {
  const std::stop_callback on_stop(stop, [this] { Wake(); });
  std::vector<pollfd> watched;
  while (!stop.stop_requested()) {
    watched.assign({{wake_.Get(), POLLIN, 0}});
    std::unique_lock lock(mutex_);
    firmware_.Advance(Instant::Now());
    Serve(watched);
    const std::chrono::milliseconds tick = reply_ ? kTickWhileReplying : firmware_.Tick();
    lock.unlock();

    ::poll(watched.data(), watched.size(), static_cast<int>(tick.count()));
    if (eventfd_t count = 0; watched.front().revents != 0) ::eventfd_read(wake_.Get(), &count);
    std::swap(polled_, watched);
  }
}

}  // namespace qelora::simulator
