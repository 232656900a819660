#include "server/acqserver/devices/device_watcher.h"

#include <chrono>
#include <utility>

#include "qxadc/device_type.h"
#include "server/acqserver/devices/device_scan.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

constexpr std::chrono::seconds kNetworkSweepPeriod{1};

}  // namespace

DeviceWatcher::LinkCounts DeviceWatcher::CountLinks() {
  LinkCounts counts;
  for (int type = 0; type < kTypeCount; ++type) {
    for (int dsp = 0; dsp < kDspCount; ++dsp) {
      const int state = QxnetGetReady(type, dsp);
      if (state >= kLinkNoSuchSlot) break;
      counts.ready += state == kLinkReady;
      counts.lost += state >= kLinkCommandLost && state <= kLinkDacLost;
    }
  }
  return counts;
}

DeviceWatcher::DeviceWatcher() : thread_([this](const std::stop_token& stop) { Watch(stop); }) {}

void DeviceWatcher::LookForNewDevices() {
  const std::scoped_lock lock(mutex_);
  notice_came_ = true;
  wake_.notify_one();
}

void DeviceWatcher::BeginScan() {
  const std::scoped_lock lock(mutex_);
  known_.reset();
  links_ = CountLinks();
  rescan_requested_ = false;
}

void DeviceWatcher::SetKnown(const Modules& modules) {
  const std::scoped_lock lock(mutex_);
  known_.emplace(modules.adc.begin(), modules.adc.end());
  known_->insert(known_->end(), modules.dac.begin(), modules.dac.end());
  wake_.notify_one();
}

void DeviceWatcher::Watch(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (true) {
    wake_.wait_for(lock, stop, kNetworkSweepPeriod, [this] { return notice_came_ && known_; });
    if (stop.stop_requested()) return;
    if (!known_) continue;
    if (CountLinks() != links_) rescan_requested_ = true;
    if (!std::exchange(notice_came_, false)) continue;

    const std::vector<DeviceAddress> known = *known_;
    lock.unlock();
    if (FindsNewDevice(known, stop)) rescan_requested_ = true;
    lock.lock();
  }
}

}  // namespace qelora::acqserver
