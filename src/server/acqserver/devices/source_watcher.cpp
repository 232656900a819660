#include "server/acqserver/devices/source_watcher.h"

#include <chrono>
#include <utility>

#include "qxadc/device_type.h"
#include "server/shared/uptime.h"

namespace qelora::acqserver {

using namespace qxadc;
using server::UptimeSeconds;

bool HasSource(const DeviceInfoBlock& block) {
  const bool is_synchronised = block.clock_synchronised != 0 || (block.clock_status & kClockStatusLocked) != 0;
  return (block.device_code & (kHasGps | kHasPtp)) != 0 && is_synchronised;
}

SourceWatcher::SourceWatcher() : thread_([this](const std::stop_token& stop) { AskInTurn(stop); }) {}

void SourceWatcher::Watch(const std::optional<DeviceAddress>& module) {
  const std::scoped_lock lock(mutex_);
  if (module_ == module) return;
  module_ = module;
  wake_.notify_one();
  if (!module || heard_module_ == module) return;
  heard_module_ = module;
  seconds_ = {};
  taken_ = {};
  is_heard_ = false;
}

void SourceWatcher::AskAtOnce(const DeviceAddress& module) {
  Watch(module);
  std::unique_lock lock(mutex_);
  Ask(lock, module);
}

std::optional<SourceNews> SourceWatcher::TakeNews() {
  const std::scoped_lock lock(mutex_);
  if (!std::exchange(is_heard_, false)) return std::nullopt;
  const SourceNews before = std::exchange(taken_, {.gained_s = seconds_.Gained(), .set_s = seconds_.Set()});
  return SourceNews{.gained_s = taken_.gained_s - before.gained_s, .set_s = taken_.set_s - before.set_s};
}

void SourceWatcher::AskInTurn(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (wake_.wait(lock, stop, [this] { return module_.has_value(); }) && !stop.stop_requested()) {
    const DeviceAddress module = *module_;
    const double now_s = UptimeSeconds();
    const std::chrono::duration<double> pause(seconds_.NextQuestion(now_s) - now_s);
    if (wake_.wait_for(lock, stop, pause, [&] { return module_ != module; }) || stop.stop_requested()) continue;
    Ask(lock, module);
  }
}

void SourceWatcher::Ask(std::unique_lock<std::mutex>& lock, const DeviceAddress& module) {
  lock.unlock();
  DeviceInfoBlock block;
  const double asked_s = UptimeSeconds();
  const bool has_answered = QxGetInfo(module.type, module.dsp, &block) == kOk;
  const double answered_s = UptimeSeconds();
  lock.lock();
  // One that somebody holds exclusively repeats what it told last.
  if (!has_answered || module_ != module || !HasSource(block) || block.exclusive != 0) return;
  const bool has_ptp = (block.device_code & kHasPtp) != 0;
  seconds_.Note(asked_s, answered_s, static_cast<std::uint8_t>(has_ptp ? block.device_clock_s : block.clock_status));
  is_heard_ = true;
}

}  // namespace qelora::acqserver
