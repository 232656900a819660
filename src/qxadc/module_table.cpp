#include "qxadc/module_table.h"

namespace qelora::qxadc {

std::optional<ModuleState> ModuleTable::Read(Address address) const {
  const int index = PlaceOf(address);
  if (index < 0) return std::nullopt;
  const Place& place = places_[index];
  for (;;) {
    const std::uint64_t version = place.version.load(std::memory_order_acquire);
    const ModuleState state = place.copies[version % 2];
    std::atomic_thread_fence(std::memory_order_acquire);
    if (place.version.load(std::memory_order_relaxed) != version) continue;
    // The place may have gone to another module meanwhile.
    return state.address == address ? std::optional(state) : std::nullopt;
  }
}

bool ModuleTable::GiveSignOfLife(Address address) {
  const int index = PlaceOf(address);
  if (index >= 0) places_[index].sign_of_life = std::chrono::steady_clock::now();
  return index >= 0;
}

void ModuleTable::Publish(int place, const ModuleState& state) {
  const std::uint64_t version = places_[place].version.load(std::memory_order_relaxed) + 1;
  std::atomic_thread_fence(std::memory_order_release);
  places_[place].copies[version % 2] = state;
  places_[place].version.store(version, std::memory_order_release);
  place_plus_one_[state.address.type][state.address.dsp].store(place + 1, std::memory_order_release);
}

void ModuleTable::Withdraw(Address address) {
  place_plus_one_[address.type][address.dsp].store(0, std::memory_order_release);
}

int ModuleTable::PlaceOf(Address address) const {
  if (!address.IsValid()) return -1;
  const int index = place_plus_one_[address.type][address.dsp].load(std::memory_order_acquire) - 1;
  return index < kPlaces ? index : -1;
}

}  // namespace qelora::qxadc
