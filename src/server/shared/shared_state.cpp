#include "server/shared/shared_state.h"

#include <thread>

namespace qelora::server {
namespace {

using namespace std::chrono_literals;

/// Well above a restart of the modules, through which the server keeps the locks.
constexpr auto kLockPatience = 7s;
constexpr auto kRenewedLockPatience = 100ms;

std::unique_lock<platform::RobustMutex> AwaitLock(platform::RobustMutex& mutex, std::atomic<int>& stuck_holder) {
  const bool is_stuck = stuck_holder != 0 && stuck_holder == mutex.Holder();
  std::unique_lock lock(mutex, is_stuck ? kRenewedLockPatience : kLockPatience);
  stuck_holder = lock ? 0 : mutex.Holder();
  return lock;
}

}  // namespace

std::unique_ptr<SharedState> SharedState::Open() {
  auto ledger = platform::NamedMapping::Open(kClientLedgerMappingName, sizeof(ClientLedger), [](auto bytes) {
    ClientLedger& fresh = *reinterpret_cast<ClientLedger*>(bytes.data());
    fresh.table_mutex.Initialize();
    for (ClientHoldings& holdings : fresh.holdings) holdings.mutex.Initialize();
  });
  if (!ledger) return nullptr;
  auto info = platform::NamedMapping::Open(kServerInfoMappingName, sizeof(ServerInfoS));
  if (!info) return nullptr;
  return std::unique_ptr<SharedState>(new SharedState(std::move(*ledger), std::move(*info)));
}

SharedState::SharedState(platform::NamedMapping ledger, platform::NamedMapping info)
    : ledger_(std::move(ledger)), info_(std::move(info)) {}

std::unique_lock<platform::RobustMutex> SharedState::AwaitTables() const {
  return AwaitLock(ledger().table_mutex, stuck_in_tables_);
}

std::unique_lock<platform::RobustMutex> SharedState::AwaitSlot(int slot) const {
  return AwaitLock(ledger().holdings[slot].mutex, stuck_in_slot_);
}

bool& SharedState::IsReadingSettled() {
  thread_local bool is_reading = false;
  return is_reading;
}

std::uint32_t SharedState::AwaitSettledList(std::chrono::steady_clock::time_point deadline) const {
  for (;; std::this_thread::sleep_for(1ms)) {
    const std::uint32_t revision = ledger().list_revision;
    if (revision % 2 == 0 || std::chrono::steady_clock::now() >= deadline) return revision;
  }
}

}  // namespace qelora::server
