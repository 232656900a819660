#include "server/shared/clients.h"

#include <algorithm>

#include "platform/window.h"

namespace qelora::server {
namespace {

constexpr std::u16string_view kPlayer = u"/reader.exe";

void FreePublishedChannels(ServerInfoS& info, std::uint32_t owner) {
  if (owner == platform::kNoWindow) return;
  for (VirtChanS& record : info.VirtChan) {
    if (record.owner != owner) continue;
    info.virtual_channels_changed = ChangeFlag::kRequested;
    record.Free();
  }
}

void GiveBackDacRequests(const SharedState& state, int slot) {
  ClientHoldings& holdings = state.ledger().holdings[slot];
  for (int channel = 0; channel < kMaxDacChannels; ++channel) {
    if (const int held = holdings.dac_requests[channel]; held != 0) ChangeDacHolding(state, holdings, channel, -held);
  }
}

void LeaveFileMode(ServerInfoS& info) {
  // In this order, since the server may just be moving from the one to the other.
  info.ReaderMode.Change(PlaybackMode::kEnter, PlaybackMode::kLeave);
  info.ReaderMode.Change(PlaybackMode::kPlayback, PlaybackMode::kLeave);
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
  const auto lock = state.AwaitTables();  // Without it, one client that is just connecting may find the server gone.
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

bool HasDeadClient(const SharedState& state, int slot) {
  return state.info().ClientSlot[slot].state != SlotState::kFree &&
         !platform::IsWindow(state.ledger().holdings[slot].window);
}

void ChangeDacHolding(const SharedState& state, ClientHoldings& holdings, int dac_channel, int change) {
  // In this order, since the caller may be killed at any point, and `IsDacAbandoned` takes no lock.
  state.info().dac_requests_changed = ChangeFlag::kRequested;
  if (change < 0) state.ledger().dac_abandoned[dac_channel] = 1;
  holdings.dac_requests[dac_channel].Add(change);
  DacReqS& request = state.info().DacReq[dac_channel];
  request.ReqCount = std::max(0, request.ReqCount + change);
}

bool IsDacAbandoned(const SharedState& state, int dac_channel) {
  for (int slot = kFirstClientSlot; slot < kClientSlots; ++slot) {
    if (state.ledger().holdings[slot].dac_requests[dac_channel] > 0 && HasDeadClient(state, slot)) return true;
  }
  return state.ledger().dac_abandoned[dac_channel] != 0;
}

bool RunsProgram(const ClientSlotS& slot, std::u16string_view name) {
  const std::u16string_view path(std::begin(slot.program_path), std::ranges::find(slot.program_path, u'\0'));
  return path.find(name) != std::u16string_view::npos;
}

bool IsWorkingClient(const ClientSlotS& slot) {
  if (slot.state != SlotState::kConnected) return slot.state == SlotState::kReserved;
  return slot.window == platform::kNoWindow ||
         !(RunsProgram(slot, u"netpublish.exe") || RunsProgram(slot, kModbusMaster));
}

void ReleaseClient(const SharedState& state, int slot) {
  ClientHoldings& holdings = state.ledger().holdings[slot];
  FreePublishedChannels(state.info(), holdings.window);
  GiveBackDacRequests(state, slot);
  ClientSlotS& record = state.info().ClientSlot[slot];
  record.ring_mapping = record.ring_view = 0;
  record.dac_buffer = {};
  record.dac_key = {};
  record.state = SlotState::kFree;
  holdings.window = platform::kNoWindow;
}

bool ReleaseClientIfDead(const SharedState& state, int slot) {
  if (!HasDeadClient(state, slot)) return false;
  const auto lock = state.AwaitTables();
  // Somebody else may have released it, and it may have a new client by now.
  if (!lock || !HasDeadClient(state, slot)) return false;
  const ClientSlotS& record = state.info().ClientSlot[slot];
  if (record.state == SlotState::kConnected && RunsProgram(record, kPlayer)) LeaveFileMode(state.info());
  const std::uint32_t window = state.ledger().holdings[slot].window;
  if (window != platform::kNoWindow && state.ledger().stopping_client == window && state.info().StopRequest == 1) {
    state.ledger().stop_was_abandoned = 1;
    state.info().StopRequest = 0;
  }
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
