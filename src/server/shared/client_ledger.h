#pragma once

#include <array>
#include <cstdint>

#include "platform/robust_mutex.h"
#include "server/shared/client_records.h"
#include "server/shared/ring_layout.h"

namespace qelora::server {

inline constexpr char kClientLedgerMappingName[] = "DportLedger";

/// A published channel that has had no value for longer gives no signal, since what it is made of is away. The modules'
/// pauses are shorter, and most filters have settled by then.
inline constexpr double kLongestValuelessS = 2;

/// What one slot must give back, however its client ends.
struct ClientHoldings {
  SharedWord<std::uint32_t> window;  ///< Lives as long as the client, even one whose slot names no window.
  std::array<SharedWord<std::int32_t>, kMaxDacChannels> dac_requests;  ///< The client's share of each `ReqCount`.
  /// The slot's lock, taken after the table lock if both are needed. While the client holds it the server moves no
  /// channel, so writing samples needs no other lock and one client never waits for another.
  platform::RobustMutex mutex;
};

/// See `dataport::Departure`.
struct DepartureRecord {
  SharedWord<std::int32_t> number;
  SharedWord<std::int32_t> newest;
};

/// What `ClientLedger::drifted_ms` was up to a change.
struct EarlierDrift {
  SharedWord<double> until_s;  ///< In the first module's time.
  std::array<SharedWord<std::int32_t>, kMaxChannels> drifted_ms;
};

/// The second mapping: what the fixed layout of ServerInfoS has no room for.
struct ClientLedger {
  /// The table lock. It guards the slots' states, the DAC requests, and which records of published channels are in use.
  /// No client sleeps or calls a device while holding it; the server keeps it through a restart of the modules.
  platform::RobustMutex table_mutex;
  std::uint32_t starting_client;  ///< Window of the client that set `ServerAlive` to kStarting.
  std::uint32_t closing_server;   ///< A `ServerWnd` that was asked to close; new clients wait for the next server.
  /// 1 from when a holder leaves a DAC channel, in whatever way, until the restart that drops what it has queued.
  std::array<SharedWord<std::int32_t>, kMaxDacChannels> dac_abandoned;
  std::array<ClientHoldings, kClientSlots> holdings;
  /// Odd while the server holds all the locks to change the list. Getters read by it (SharedState::ReadSettled).
  SharedWord<std::uint32_t> list_revision;
  /// `ServerWnd`, while that server sees a client keep a lock for too long.
  SharedWord<std::uint32_t> held_up_server;
  /// Time zero by `UptimeSeconds`, which no step of the computer's clock moves.
  SharedWord<double> time_zero_uptime_s;
  /// How often the modules' channels have begun at a new time zero, which forgets all samples. The server counts after
  /// that, while it holds all the locks.
  SharedWord<std::uint32_t> time_zeros;
  /// Non-zero when `start_time` and the channels' times come from GPS or time codes, not from the computer's clock.
  SharedWord<std::int32_t> has_outside_time;
  /// Window of the control that last set `StopRequest`. The request ends if that dies while connected.
  SharedWord<std::uint32_t> stopping_client;
  /// 1 from when that client's death ends its request until the server has put the modules' inputs back.
  SharedWord<std::int32_t> stop_was_abandoned;
  /// By how many seconds each list entry's channel has fallen behind the server's time, since its clock runs slow. Less
  /// than a second is let be.
  std::array<SharedWord<std::int32_t>, kMaxChannels> strayed_s;
  /// By how many milliseconds the channel has fallen behind those of the first module since all modules were last
  /// started together, in steps of 20 ms. What a client publishes has none.
  std::array<SharedWord<std::int32_t>, kMaxChannels> drifted_ms;
  /// The latest changes of that, so that a moment never changes its place in a channel. The next one takes the place
  /// `drift_changes` modulo their number. The server writes both before `drifted_ms`, and clients read them after it.
  std::array<EarlierDrift, 16> earlier_drifts;
  SharedWord<std::uint32_t> drift_changes;
  /// The number of each list entry's channel, which no other ever gets. It stays with the channel as long as its rings
  /// do, wherever that stands in the list and whatever identity its publisher gives it.
  std::array<SharedWord<std::int32_t>, kMaxChannels> channel_numbers;
  /// The number of the channel by whose clock a published one goes, because a program has made it from that. 0 where
  /// none is known.
  std::array<SharedWord<std::int32_t>, kMaxChannels> source_numbers;
  /// For how long a client has published nothing but NaN there, since the end of the first such block.
  std::array<SharedWord<double>, kMaxChannels> valueless_s;
  /// They are given upwards from 1, also by the next server.
  SharedWord<std::int32_t> last_channel_number;
  /// The latest ones, of which the next takes the place `departure_count` modulo their number.
  std::array<DepartureRecord, kMaxChannels> departures;
  SharedWord<std::uint32_t> departure_count;
};

}  // namespace qelora::server
