#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "server/shared/notice.h"
#include "server/shared/shared_state.h"

// What the server and its clients both do to the slot table. Unless it says otherwise, each function takes
// the table lock if it needs it.

namespace qelora::server {

/// `ServerAlive`, except that a running server whose window is gone counts as absent.
ServerState CurrentServerState(const ServerInfoS& info);

/// The server's first act: publishes its window, without letting the `ServerAlive` of a killed predecessor vouch for
/// it.
void AnnounceServer(const SharedState& state, std::uint32_t server_window);

/// Asks the server to close. Clients that connect from now on wait for its end and start the next one.
void RequestServerClose(const SharedState& state);

/// How many clients are connected or waiting for the server. Dead ones are released on the way.
int CountLiveClients(const SharedState& state);

/// Whether the slot is connected or reserved, but its client was destroyed or killed. Needs no lock.
bool HasDeadClient(const SharedState& state, int slot);

/// Counts a client in among the holders of a DAC channel, or out, and asks for the restart that follows. Call it
/// under the table lock.
void ChangeDacHolding(const SharedState& state, ClientHoldings& holdings, int dac_channel, int change);

/// Whether the DAC channel's ring may hold the queue of a writer that has died or left. Needs no lock.
bool IsDacAbandoned(const SharedState& state, int dac_channel);

/// Whether the path of a slot's program contains `name`.
bool RunsProgram(const ClientSlotS& slot, std::u16string_view name);

inline constexpr std::u16string_view kModbusMaster = u"mbbridge.exe";

/// Whether the slot is in use by a program that somebody works with, and not by one that starts with the server.
bool IsWorkingClient(const ClientSlotS& slot);

/// The one way a client ends, whether it disconnects, is destroyed or is found dead: frees its published channels,
/// gives back its DAC requests, raises the change flags for what it had, and frees the slot. Call it under the
/// table lock.
void ReleaseClient(const SharedState& state, int slot);

/// Releases the slot if it is in use and its client is gone, and tells whether it did. Takes the lock only then. The
/// slot's `program_path` stays, for the journal. A client that died cannot end its file mode or its stop request, so
/// that is done for it.
bool ReleaseClientIfDead(const SharedState& state, int slot);

/// The connected slot behind VirtChanS::owner.
std::optional<int> SlotOfOwner(const SharedState& state, std::uint32_t owner);

/// Tells every connected client, waiting for none, and releases those that are gone.
void NotifyClients(const SharedState& state, Notice notice, std::int32_t value);

}  // namespace qelora::server
