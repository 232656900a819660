#include "server/shared/clients.h"

#include <algorithm>
#include <utility>

#include "platform/window.h"

namespace qelora::server {
namespace {

void FreePublishedChannels(ServerInfoS& info, std::uint32_t owner) {
  if (owner == platform::kNoWindow) return;
  for (VirtChanS& record : info.VirtChan) {
    if (record.owner != owner) continue;
    info.virtual_channels_changed = ChangeFlag::kRequested;
    record.owner = platform::kNoWindow;
    record.group_name[0] = 0;
  }
}

void GiveBackDacRequests(ServerInfoS& info, ClientHoldings& holdings) {
  for (int channel = 0; channel < kMaxDacChannels; ++channel) {
    const int held = std::exchange(holdings.dac_requests[channel], 0);
    if (held == 0) continue;
    info.dac_requests_changed = ChangeFlag::kRequested;
    info.DacReq[channel].ReqCount = std::max(0, info.DacReq[channel].ReqCount - held);
  }
}

}  // namespace

ServerState CurrentServerState(const ServerInfoS& info) {
  const ServerState state = info.ServerAlive;
  return state == ServerState::kRunning && !platform::IsWindow(info.ServerWnd) ? ServerState::kAbsent : state;
}

void AnnounceServer(const SharedState& state, std::uint32_t server_window) {
  const auto lock = state.LockTables();
  state.info().ServerAlive.Change(ServerState::kRunning, ServerState::kAbsent);
  state.info().ServerWnd = server_window;
}

void RequestServerClose(const SharedState& state) {
  const auto lock = state.LockTables();
  const platform::WindowId server = state.info().ServerWnd;
  if (platform::PostMessage(server, {platform::WM_CLOSE})) state.ledger().closing_server = server;
}

int CountLiveClients(const SharedState& state) {
  int count = 0;
  for (int slot = kFirstClientSlot; slot < kClientSlots; ++slot) {
    if (!ReleaseClientIfDead(state, slot) && state.info().ClientSlot[slot].state != SlotState::kFree) ++count;
  }
  return count;
}

bool IsClientAlive(const SharedState& state, int slot) {
  return platform::IsWindow(state.ledger().holdings[slot].window);
}

void ReleaseClient(const SharedState& state, int slot) {
  const auto lock = state.LockTables();
  ClientHoldings& holdings = state.ledger().holdings[slot];
  FreePublishedChannels(state.info(), holdings.window);
  GiveBackDacRequests(state.info(), holdings);
  ClientSlotS& record = state.info().ClientSlot[slot];
  record.ring_mapping = record.ring_view = 0;
  record.dac_buffer = {};
  record.dac_key = {};
  record.state = SlotState::kFree;
  holdings.window = platform::kNoWindow;
}

bool ReleaseClientIfDead(const SharedState& state, int slot) {
  const auto is_dead = [&] {
    return state.info().ClientSlot[slot].state != SlotState::kFree && !IsClientAlive(state, slot);
  };
  if (!is_dead()) return false;
  const auto lock = state.LockTables();
  if (!is_dead()) return false;  // Somebody else released it, and it may have a new client by now.
  ReleaseClient(state, slot);
  return true;
}

std::optional<int> SlotOfOwner(const SharedState& state, std::uint32_t owner) {
  for (int slot = kFirstClientSlot; slot < kClientSlots; ++slot) {
    if (state.info().ClientSlot[slot].state == SlotState::kConnected && state.ledger().holdings[slot].window == owner) {
      return slot;
    }
  }
  return std::nullopt;
}

void NotifyClients(const SharedState& state, Notice notice, std::int32_t value) {
  const auto kind = static_cast<std::int32_t>(notice);
  const auto pending = static_cast<std::int32_t>((std::int64_t{kind} << kPendingValueBits) + value);
  for (int slot = kFirstClientSlot; slot < kClientSlots; ++slot) {
    ClientSlotS& record = state.info().ClientSlot[slot];
    if (record.state != SlotState::kConnected || ReleaseClientIfDead(state, slot)) continue;
    if (record.window == platform::kNoWindow) {
      record.pending_notice = pending;
    } else {
      platform::PostMessage(record.window, {WM_SERVER_NOTIFY, kind, value});
    }
  }
}

}  // namespace qelora::server
