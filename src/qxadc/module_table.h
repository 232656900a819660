#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>

#include "qxadc/device_info.h"
#include "qxadc/device_type.h"
#include "qxadc/link_table.h"
#include "qxadc/status.h"

namespace qelora::qxadc {

/// All that the host tells about one module.
struct ModuleState {
  Address address;
  std::int32_t serial = 0;
  LinkState link = kLinkReady;
  std::uint64_t instance = 0;  ///< Differs for each plugging-in, also from one host to the next.
  std::uint64_t revision = 0;  ///< Differs after each write to the block, so that an edit can tell that it is stale.
  DeviceInfoBlock block{};
  /// The digital lines that a program has on for as long as it runs, though others may have switched them off since.
  std::uint32_t owned_lines = 0;
};

/// The state of all modules, in memory that the host writes and everybody reads. A reader never waits, not even for a
/// host that was stopped in the middle of a write. Only the signs of life go the other way. All zero is the empty
/// table.
class ModuleTable {
 public:
  static constexpr int kPlaces = 128;

  /// When the keeper of a module's DAC ring was last heard of; the clock's epoch for never.
  using SignOfLife = std::atomic<std::chrono::steady_clock::time_point>;
  static_assert(SignOfLife::is_always_lock_free);

  /// Empty when there is no such module.
  std::optional<ModuleState> Read(Address address) const;

  /// False when there is no such module.
  bool GiveSignOfLife(Address address);
  SignOfLife& SignOfLifeAt(int place) { return places_[place].sign_of_life; }

  /// One thread at a time may write to a place.
  void Publish(int place, const ModuleState& state);
  void Withdraw(Address address);

  LinkTable& Links() { return links_; }

 private:
  struct Place {
    Published<ModuleState> state;
    SignOfLife sign_of_life;
  };

  /// Negative when there is no such module.
  int PlaceOf(Address address) const;

  std::atomic<std::uint8_t> place_plus_one_[kTypeCount][kDspCount];
  Place places_[kPlaces];
  LinkTable links_;
};

}  // namespace qelora::qxadc
