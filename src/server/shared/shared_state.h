#pragma once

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

  /// Takes the table lock (see ClientLedger::table_mutex). The thread that holds it may take it again.
  [[nodiscard]] std::unique_lock<platform::RobustMutex> LockTables() const {
    return std::unique_lock(ledger().table_mutex);
  }

  /// The same without waiting; the result tells whether it was taken.
  [[nodiscard]] std::unique_lock<platform::RobustMutex> TryLockTables() const {
    return std::unique_lock(ledger().table_mutex, std::try_to_lock);
  }

 private:
  SharedState(platform::NamedMapping ledger, platform::NamedMapping info);

  // The ledger is joined first and left last, so that a block in use never meets a renewed ledger.
  platform::NamedMapping ledger_;
  platform::NamedMapping info_;
};

}  // namespace qelora::server
