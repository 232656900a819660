#include "server/qxhost/rack.h"

#include <algorithm>
#include <bitset>
#include <chrono>

namespace qelora::qxhost {
namespace {

using qxadc::ModuleTable;

constexpr std::chrono::milliseconds kPublishInterval{4};
/// While no stream runs. A request publishes its own effect at once.
constexpr std::chrono::milliseconds kIdlePublishInterval{12};

}  // namespace

Rack::Rack()
    : table_(qxadc::SharedMemory::Create(sizeof(ModuleTable))),
      publisher_([this](std::stop_token stop) { KeepPublishing(std::move(stop)); }) {}

bool Rack::Plug(qxadc::Address address, int serial, std::shared_ptr<qxadc::Module> module) {
  const std::scoped_lock lock(mutex_);
  if (!address.IsValid() || modules_.contains(address) || modules_.size() == ModuleTable::kPlaces) return false;
  std::bitset<ModuleTable::kPlaces> taken;
  for (const auto& [_, other] : modules_) taken.set(other->Place());
  int place = 0;
  while (taken[place]) ++place;
  auto& hosted = modules_[address];
  hosted = std::make_shared<HostedModule>(address, serial, std::move(module), *table_.As<ModuleTable>(), place);
  hosted->Publish();
  return true;
}

void Rack::Unplug(qxadc::Address address) {
  const std::scoped_lock lock(mutex_);
  if (const auto unplugged = modules_.extract(address)) unplugged.mapped()->Withdraw();
}

std::shared_ptr<HostedModule> Rack::Find(qxadc::Address address) const {
  const std::scoped_lock lock(mutex_);
  const auto found = modules_.find(address);
  return found == modules_.end() ? nullptr : found->second;
}

std::vector<std::shared_ptr<HostedModule>> Rack::Modules() const {
  const std::scoped_lock lock(mutex_);
  std::vector<std::shared_ptr<HostedModule>> modules;
  modules.reserve(modules_.size());
  for (const auto& [_, module] : modules_) modules.push_back(module);
  return modules;
}

void Rack::KeepPublishing(std::stop_token stop) const {
  while (!stop.stop_requested()) {
    const auto begin = std::chrono::steady_clock::now();
    bool any_runs = false;
    for (const auto& module : Modules()) any_runs |= module->Publish();
    // Simulated modules make their samples here. However many they are, a thread that runs in real time has to rest.
    const auto end = std::chrono::steady_clock::now();
    std::this_thread::sleep_until(
        std::max(begin + (any_runs ? kPublishInterval : kIdlePublishInterval), end + (end - begin) / 10));
  }
}

}  // namespace qelora::qxhost
