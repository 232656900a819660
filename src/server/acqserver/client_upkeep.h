#pragma once

#include <bitset>

#include "server/acqserver/server_block.h"

namespace qelora::acqserver {

/// Looks after the client slots: frees those of dead clients, closes programs that have stopped calling, and ends the
/// server when nobody works with it.
class ClientUpkeep {
 public:
  static constexpr int kWatchdogCycles = 25001;
  static constexpr int kMostLonelyCycles = 200;

  explicit ClientUpkeep(const SharedState& state, int watchdog_cycles = kWatchdogCycles)
      : state_(state), watchdog_cycles_(watchdog_cycles) {}

  /// Once in every cycle. It never waits for the table lock: what needs that is left to a later cycle.
  void Run();

 private:
  void Visit(int index, bool watchdog_is_due);
  void ReleaseDeadClient(int index) const;
  void CloseIdleProgram(const ClientSlotS& slot) const;
  bool HasWorkingClient() const;

  const SharedState& state_;
  int watchdog_cycles_;
  int cycle_ = 0;
  int lonely_cycles_ = 0;
  std::bitset<kClientSlots> connected_at_last_check_;
};

}  // namespace qelora::acqserver
