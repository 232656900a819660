#include "server/acqserver/rings/list_lock.h"

#include <chrono>
#include <thread>

namespace qelora::acqserver {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kPatience = 2ms;
constexpr auto kPollStep = 100us;
constexpr auto kPauseBetweenTries = 10ms;

std::unique_lock<platform::RobustMutex> TryUntil(platform::RobustMutex& mutex, Clock::time_point deadline) {
  std::unique_lock lock(mutex, std::defer_lock);
  while (!lock.try_lock() && Clock::now() < deadline) std::this_thread::sleep_for(kPollStep);
  return lock;
}

}  // namespace

std::optional<ListLock> ListLock::Try(const SharedState& state) {
  const Clock::time_point deadline = Clock::now() + kPatience;
  ListLock lock;
  lock.tables_ = TryUntil(state.ledger().table_mutex, deadline);
  if (!lock.tables_) return std::nullopt;
  for (int slot = kFirstClientSlot; slot < kClientSlots; ++slot) {
    if (state.info().ClientSlot[slot].state != SlotState::kConnected) continue;
    if (!lock.slots_.emplace_back(TryUntil(state.ledger().holdings[slot].mutex, deadline))) return std::nullopt;
  }
  if (ClientLedger& ledger = state.ledger(); ledger.list_revision % 2 == 0) {
    ledger.list_revision.Add(1);
    lock.change_.reset(&ledger);
  }
  return lock;
}

ListLock ListLock::Await(const SharedState& state) {
  while (true) {
    if (auto lock = Try(state)) return std::move(*lock);
    std::this_thread::sleep_for(kPauseBetweenTries);
  }
}

}  // namespace qelora::acqserver
