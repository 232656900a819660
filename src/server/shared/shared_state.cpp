#include "server/shared/shared_state.h"

namespace qelora::server {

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

}  // namespace qelora::server
