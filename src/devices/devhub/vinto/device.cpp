#include "devices/devhub/vinto/device.h"

#include <algorithm>
#include <atomic>

#include "platform/mutex_probe.h"
#include "platform/text.h"
#include "platform/waiting.h"

namespace qelora::devhub::vinto {
namespace {

using formats::MapState;

constexpr std::chrono::milliseconds kReplyLookPeriod{20};

/// Of all devices. Each has yet to be read back, and another request would take that answer away.
std::atomic<int> unconfirmed_writes = 0;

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

QString device::board_serial() const {
  return map_ && is_board() ? QString::number(map_->boards[index_].serial, 16).toUpper() : QString();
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
  worker_ = std::jthread([this, deliver](const std::stop_token& stop) {
    // A write that mbbridge has not taken yet would be lost.
    const auto is_free = [&] { return map_->State() != MapState::kWriteRequested && unconfirmed_writes == 0; };
    if (!WaitUnlessStopped(is_free, stop)) return;
    FileRequest(*map_, MapState::kReadRequested, channel_number_, index_);
    const auto is_answered = [&] { return map_->State() == MapState::kIdle && std::atomic_ref(map_->done) != 0; };
    if (!WaitUnlessStopped(is_answered, stop)) return;
    values_ = map_->values;
    deliver(config_ = decode(map_));
  });
}

void device::request_write() {
  cancel_request();
  if (!map_) return;
  const formats::SensorMap::Area wanted = map_->values;
  FileRequest(*map_, MapState::kWriteRequested, channel_number_, index_);
  ++unconfirmed_writes;
  write_check_ = std::jthread([this, wanted](const std::stop_token& stop) {
    CheckWrite(wanted, stop);
    --unconfirmed_writes;
  });
}

void device::CheckWrite(const formats::SensorMap::Area& wanted, const std::stop_token& stop) {
  QStringList refused;
  const auto is_refused = [&](const param& each) {
    // A clock has gone on meanwhile.
    return each.type() != formats::FieldType::kTime && !std::ranges::equal(each.In(wanted), each.In(values_)) &&
           !std::ranges::equal(each.In(wanted), each.In(map_->values));
  };
  const auto is_idle = [&] { return map_->State() == MapState::kIdle; };
  // An mbbridge that has ended never answers.
  const auto is_over = [&] { return is_idle() || !platform::IsMutexHeld(formats::kSensorBridgeMutex); };
  if (wanted == values_ || !WaitUnlessStopped(is_over, stop)) return;
  // Somebody else's request has taken the place of this one.
  const bool is_another =
      std::atomic_ref(map_->channel) != channel_number_ || (is_board() && std::atomic_ref(map_->interface) != index_);
  if (is_idle() && is_another) return;
  if (!is_idle() || std::atomic_ref(map_->done) == 0) {
    emit Refused("Датчик не подтвердил запись параметров.");
    return;
  }
  for (const page& page : config_) {
    for (const param& each : page.params) {
      if (is_refused(each)) refused << each.name();
    }
  }
  if (!refused.isEmpty()) emit Refused("Датчик не принял параметры: " + refused.join(", "));
}

}  // namespace qelora::devhub::vinto
