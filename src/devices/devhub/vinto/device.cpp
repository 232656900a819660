#include "devices/devhub/vinto/device.h"

#include "platform/text.h"
#include "platform/waiting.h"

namespace qelora::devhub::vinto {
namespace {

using formats::MapState;

constexpr std::chrono::milliseconds kReplyLookPeriod{20};

bool WaitUnlessStopped(const std::function<bool()>& condition, const std::stop_token& stop) {
  while (!condition()) {
    if (!platform::SleepUnlessStopped(kReplyLookPeriod, stop)) return false;
  }
  return true;
}

}  // namespace

void device::AttachBoard(MapView map, int index) {
  map_ = std::move(map);
  index_ = index;
}

void device::AttachChannel(MapView map, int channel_number) {
  map_ = std::move(map);
  channel_number_ = channel_number;
}

bool device::is_gateway() const {
  return map_ && is_board() &&
         platform::ReadField(map_->boards[index_].description)
             .contains(formats::kGatewayDescription, Qt::CaseInsensitive);
}

bool device::active() const {
  return !is_gateway() || std::atomic_ref(map_->boards[index_].enabled) != 0;
}

void device::set_active(bool active) {
  if (is_gateway()) std::atomic_ref(map_->boards[index_].enabled) = active;
}

void device::request_config(std::function<void(config)> deliver) {
  cancel_request();
  if (!map_) return;
  worker_ = std::jthread([map = map_, number = channel_number_, index = index_, deliver](const std::stop_token& stop) {
    // A write that mbbridge has not taken yet would be lost.
    if (!WaitUnlessStopped([&] { return map->State() != MapState::kWriteRequested; }, stop)) return;
    FileRequest(*map, MapState::kReadRequested, number, index);
    const auto is_answered = [&] { return map->State() == MapState::kIdle && std::atomic_ref(map->done) != 0; };
    if (WaitUnlessStopped(is_answered, stop)) deliver(decode(map));
  });
}

void device::request_write() {
  if (map_) FileRequest(*map_, MapState::kWriteRequested, channel_number_, index_);
}

}  // namespace qelora::devhub::vinto
