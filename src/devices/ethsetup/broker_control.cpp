#include "devices/ethsetup/broker_control.h"

#include <utility>

#include "devices/common/net_device.h"
#include "platform/mutex_probe.h"
#include "platform/program.h"
#include "platform/window.h"
#include "server/pathctl/suite_files.h"

namespace qelora::ethsetup {

void BrokerControl::Start() {
  wants_start_ = true;
  Follow();
}

void BrokerControl::Stop() {
  wants_start_ = false;
  wants_stop_ = true;
  Follow();
}

void BrokerControl::Follow() {
  if (started_ && !platform::IsProcessRunning(*started_)) started_.reset();
  is_running_ = started_ || platform::IsMutexHeld(devices::kEthbrokerEvent);
  if (wants_stop_ && is_running_) {
    platform::PostMessage(platform::FindWindow(devices::kEthbrokerEvent),
                          {platform::RegisterWindowMessage(devices::kEthbrokerEvent)});
    return;
  }
  wants_stop_ = false;
  if (!std::exchange(wants_start_, false) || is_running_) return;
  started_ = platform::StartDetached(pathctl::InstalledProgram("ethbroker.exe"));
  is_running_ = started_.has_value();
}

}  // namespace qelora::ethsetup
