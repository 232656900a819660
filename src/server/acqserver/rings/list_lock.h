#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "server/acqserver/server_block.h"

namespace qelora::acqserver {

/// The table lock and the lock of every slot in use: its holder may move channels and reset their rings. It may be
/// taken again by the thread that holds it.
///
/// A client can be stopped for hours while it holds one of these locks. So while modules run the server only tries, and
/// puts the change off to a later cycle when that fails.
class ListLock {
 public:
  /// Empty when a client keeps its lock for more than a few milliseconds.
  static std::optional<ListLock> Try(const SharedState& state);

  /// Waits as long as it takes, but holds no other client up meanwhile.
  static ListLock Await(const SharedState& state);

 private:
  struct EndChange {
    void operator()(ClientLedger* ledger) const { ledger->list_revision.Add(1); }
  };

  ListLock() = default;

  std::unique_lock<platform::RobustMutex> tables_;
  std::vector<std::unique_lock<platform::RobustMutex>> slots_;
  /// Set in the outermost lock, which keeps `list_revision` odd.
  std::unique_ptr<ClientLedger, EndChange> change_;
};

}  // namespace qelora::acqserver
