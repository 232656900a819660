#include "server/acqserver/devices/sensor_watcher.h"

#include <algorithm>

#include "qxadc/device_type.h"

namespace qelora::acqserver {
namespace {

using namespace std::chrono_literals;

constexpr auto kPeriod = 500ms;
/// One that does not answer holds up the server's other commands a little each time.
constexpr auto kPeriodInSilence = 5s;

}  // namespace

SensorWatcher::SensorWatcher() : thread_([this](const std::stop_token& stop) { Ask(stop); }) {}

void SensorWatcher::Watch(std::span<const Module> modules) {
  const std::scoped_lock lock(mutex_);
  next_questions_.clear();
  for (const Module& module : modules) {
    if (module.type == qxadc::kTypeNerva) next_questions_[module] = Clock::now() + kPeriod;
  }
  wake_.notify_one();
}

void SensorWatcher::Ask(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (wake_.wait(lock, stop, [this] { return !next_questions_.empty(); })) {
    const auto [module, due] =
        *std::ranges::min_element(next_questions_, {}, [](const auto& one) { return one.second; });
    if (wake_.wait_until(lock, stop, due, [&, module = module] { return !next_questions_.contains(module); })) continue;
    if (stop.stop_requested()) return;

    lock.unlock();
    qxadc::DeviceInfoBlock unused;
    const bool has_answered = qxadc::QxGetInfo(module.type, module.dsp, &unused) == qxadc::kOk;
    lock.lock();
    const auto asked = next_questions_.find(module);
    if (asked != next_questions_.end()) asked->second = Clock::now() + (has_answered ? kPeriod : kPeriodInSilence);
  }
}

}  // namespace qelora::acqserver
