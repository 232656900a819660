#include "server/acqserver/client_upkeep.h"

#include <algorithm>

#include "platform/machine.h"
#include "platform/text.h"
#include "platform/window.h"
#include "server/acqserver/journal.h"
#include "server/pathctl/pathctl.h"

namespace qelora::acqserver {

void ClientUpkeep::Run() {
  cycle_ = cycle_ % watchdog_cycles_ + 1;
  for (int index = kFirstClientSlot; index < kClientSlots; ++index) Visit(index, cycle_ == watchdog_cycles_);

  lonely_cycles_ = HasWorkingClient() ? 0 : lonely_cycles_ + 1;
  if (lonely_cycles_ <= kMostLonelyCycles) return;
  const auto lock = state_.TryLockTables();
  if (!lock || HasWorkingClient()) return;
  lonely_cycles_ = 0;
  RequestServerClose(state_);
}

void ClientUpkeep::Visit(int index, bool watchdog_is_due) {
  ClientSlotS& slot = state_.info().ClientSlot[index];
  if (HasDeadClient(state_, index)) ReleaseDeadClient(index);
  if (slot.state != SlotState::kConnected) {
    connected_at_last_check_[index] = false;
    return;
  }
  if (slot.just_connected.Change(1, 0)) {
    connected_at_last_check_[index] = false;
    if (slot.window == platform::kNoWindow) JournalError("acqserver: Borland.exe found");
  }
  if (!watchdog_is_due) return;

  const bool was_idle = slot.activity.Exchange(0) == slot.activity_baseline.Exchange(0);
  if (was_idle && connected_at_last_check_[index]) CloseIdleProgram(slot);
  connected_at_last_check_[index] = true;
}

void ClientUpkeep::ReleaseDeadClient(int index) const {
  const auto lock = state_.TryLockTables();
  if (!lock || !ReleaseClientIfDead(state_, index)) return;
  JournalError("acqserver: Window(m_hWnd of DATAPORT) not exist " +
               platform::ReadField(state_.info().ClientSlot[index].program_path));
}

void ClientUpkeep::CloseIdleProgram(const ClientSlotS& slot) const {
  if (const auto control = platform::DescribeWindow(slot.window)) {
    platform::PostMessage(control->parent, {platform::WM_CLOSE});
  }
  if (pathctl::CPathctlCtrl::Pathctl(pathctl::kDirWatchDogTimer) == "1") {
    JournalError("acqserver: Window shutdown");
    platform::RestartComputer();
  }
  JournalError("acqserver: Shut down from " + platform::ReadField(slot.program_path));
}

bool ClientUpkeep::HasWorkingClient() const {
  return std::ranges::any_of(state_.info().ClientSlot, IsWorkingClient);
}

}  // namespace qelora::acqserver
