#include "server/acqserver/devices/device_watcher.h"

#include <chrono>
#include <utility>

#include "qxadc/device_type.h"
#include "server/acqserver/devices/device_scan.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

constexpr std::chrono::seconds kNetworkSweepPeriod{1};

struct LinkCounts {
  int ready = 0;
  int lost = 0;

  bool operator==(const LinkCounts&) const = default;
};

LinkCounts CountLinks() {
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

}  // namespace

DeviceWatcher::DeviceWatcher() : thread_([this](const std::stop_token& stop) { Watch(stop); }) {}

void DeviceWatcher::LookForNewDevices() {
  const std::scoped_lock lock(mutex_);
  notice_came_ = true;
  wake_.notify_one();
}

void DeviceWatcher::SetKnown(const Modules& modules) {
  const std::scoped_lock lock(mutex_);
  known_.assign(modules.adc.begin(), modules.adc.end());
  known_.insert(known_.end(), modules.dac.begin(), modules.dac.end());
}

void DeviceWatcher::Watch(const std::stop_token& stop) {
  std::optional<LinkCounts> last_links;
  std::unique_lock lock(mutex_);
  while (true) {
    wake_.wait_for(lock, stop, kNetworkSweepPeriod, [this] { return notice_came_; });
    if (stop.stop_requested()) return;
    std::optional<std::vector<DeviceAddress>> known;
    if (std::exchange(notice_came_, false)) known = known_;
    lock.unlock();

    const LinkCounts links = CountLinks();
    if (links != last_links.value_or(links) || (known && FindsNewDevice(*known, stop))) rescan_requested_ = true;
    last_links = links;
    lock.lock();
  }
}

}  // namespace qelora::acqserver
