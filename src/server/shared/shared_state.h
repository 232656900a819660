#pragma once

#include <QScopedValueRollback>
#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>

#include "platform/named_mapping.h"
#include "server/shared/client_ledger.h"
#include "server/shared/server_info.h"

namespace qelora::server {

/// A view of the server block and the client ledger. The first view of all finds both zeroed.
class SharedState {
 public:
  /// Null when the mappings cannot be made.
  static std::unique_ptr<SharedState> Open();

  ServerInfoS& info() const { return *info_.As<ServerInfoS>(); }
  ClientLedger& ledger() const { return *ledger_.As<ClientLedger>(); }

  /// Takes the table lock (see ClientLedger::table_mutex). The thread that holds it may take it again. Only for
  /// the server, where it cannot go on without: it waits as long as a stopped client keeps the lock.
  [[nodiscard]] std::unique_lock<platform::RobustMutex> LockTables() const {
    return std::unique_lock(ledger().table_mutex);
  }

  /// The same without waiting; the result tells whether it was taken.
  [[nodiscard]] std::unique_lock<platform::RobustMutex> TryLockTables() const {
    return std::unique_lock(ledger().table_mutex, std::try_to_lock);
  }

  /// The same, but gives up after some seconds; and almost at once while the holder is the one that it gave up on last.
  [[nodiscard]] std::unique_lock<platform::RobustMutex> AwaitTables() const;

  /// Takes a slot's lock (see ClientHoldings::mutex) with the same patience: a server that is stopped may keep it.
  [[nodiscard]] std::unique_lock<platform::RobustMutex> AwaitSlot(int slot) const;

  /// What `read` makes of the list and the records, at a time when the server was not changing them. Takes no lock, so
  /// a caller that is stopped holds nobody up. After two seconds of change, it is what `read` makes of them as they
  /// are. `read` may itself call this, which then reads at once.
  template <typename Read>
  auto ReadSettled(Read read) const {
    if (IsReadingSettled()) return read();
    const QScopedValueRollback reading(IsReadingSettled(), true);
    const auto deadline = std::chrono::steady_clock::now() + kLongestListChange;
    for (;;) {
      const std::uint32_t before = AwaitSettledList(deadline);
      auto result = read();
      std::atomic_thread_fence(std::memory_order_acquire);
      const std::uint32_t after = ledger().list_revision;
      const bool is_still_changing = after % 2 != 0 && std::chrono::steady_clock::now() >= deadline;
      if (after == before || is_still_changing) return result;
    }
  }

 private:
  static constexpr std::chrono::seconds kLongestListChange{2};

  /// Whether this thread is inside `ReadSettled`.
  static bool& IsReadingSettled();
  std::uint32_t AwaitSettledList(std::chrono::steady_clock::time_point deadline) const;

  SharedState(platform::NamedMapping ledger, platform::NamedMapping info);

  // The ledger is joined first and left last, so that a block in use never meets a renewed ledger.
  platform::NamedMapping ledger_;
  platform::NamedMapping info_;
  // The threads that were last given up on.
  mutable std::atomic<int> stuck_in_tables_ = 0;
  mutable std::atomic<int> stuck_in_slot_ = 0;
};

}  // namespace qelora::server
