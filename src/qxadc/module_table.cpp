#include "qxadc/module_table.h"

namespace qelora::qxadc {

std::optional<ModuleState> ModuleTable::Read(Address address) const {
  const int index = PlaceOf(address);
  if (index < 0) return std::nullopt;
  const ModuleState state = places_[index].state.Read();
  // The place may have gone to another module meanwhile.
  return state.address == address ? std::optional(state) : std::nullopt;
}

bool ModuleTable::GiveSignOfLife(Address address) {
  const int index = PlaceOf(address);
  if (index >= 0) places_[index].sign_of_life = std::chrono::steady_clock::now();
  return index >= 0;
}

void ModuleTable::Publish(int place, const ModuleState& state) {
  places_[place].state.Write(state);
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
