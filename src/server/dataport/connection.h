#pragma once

#include <QString>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>

#include "platform/named_mapping.h"
#include "platform/window.h"
#include "server/shared/shared_state.h"

namespace qelora::dataport {

/// The ring mapping, kept mapped while the object lives. False when the connection has none.
class RingAccess {
 public:
  RingAccess(std::shared_mutex& mutex, const std::optional<platform::NamedMapping>& mapping);

  explicit operator bool() const { return !samples_.empty(); }

  /// Empty when the descriptor names no ring inside the mapping.
  std::span<float> Ring(const server::PhysChanS& descriptor, int decade) const;

 private:
  std::shared_lock<std::shared_mutex> lock_;
  std::span<float> samples_;
};

/// False when the server has kept the slot's lock for too long.
struct SlotLock {
  explicit operator bool() const { return against_server.owns_lock(); }

  std::unique_lock<std::recursive_mutex> against_threads;
  std::unique_lock<platform::RobustMutex> against_server;
};

/// One control's place at the server: its slot and its view of the rings. The methods that change it must not run at
/// the same time as each other; the const ones may run at any time.
class Connection {
 public:
  /// `window` stands for the client's life. Throws when the block cannot be mapped.
  Connection(platform::WindowId window, bool polled_events, bool starts_server);

  const server::SharedState& state() const { return *state_; }
  server::ServerInfoS& info() const { return state_->info(); }
  platform::WindowId window() const { return window_; }
  bool polled_events() const { return polled_events_; }

  /// Takes a slot unless it has one, starting the server if need be, and maps the rings. Returns a ConnectCode.
  int Attach(server::ConnectKind kind);
  /// Marks the connection as complete.
  void Establish(server::ConnectKind kind);
  /// Gives the slot back with all it holds, and unmaps the rings. False when the slot was no longer this client's,
  /// or when a stopped process keeps the table lock: the next Attach or the control's end then gives it back.
  bool Release();

  bool IsEstablished() const { return kind_.load() != kNotEstablished; }
  bool Is(server::ConnectKind kind) const { return kind_.load() == static_cast<int>(kind); }
  bool MayWrite() const { return Is(server::ConnectKind::kDac) || Is(server::ConnectKind::kPublisher); }

  /// Null without a slot. The record stays readable whatever another thread does to the connection.
  server::ClientSlotS* Slot() const;
  /// Null without a slot. Change it only under the table lock.
  server::ClientHoldings* Holdings() const;
  /// Keeps the server from moving channels (see ClientHoldings::mutex), and other threads from changing the slot.
  [[nodiscard]] SlotLock LockSlot() const { return {std::unique_lock(slot_mutex_), state_->AwaitSlot(slot_)}; }
  /// How many living clients run this program.
  int CountSameProgram() const;

  /// Asks the system whether the server's window exists.
  bool ProbeServer() const;
  /// Every getter asks this, so a good answer of ProbeServer is trusted for a millisecond.
  bool HasServer() const;
  /// Code::kOk, kNotConnected or kNoServer.
  int Check() const;
  /// Check(), and that `channel` is in the list.
  int CheckChannel(int channel) const;
  /// The length of the list, held within its arrays.
  int ChannelCount() const;
  bool IsListed(int channel) const { return channel >= 0 && channel < ChannelCount(); }
  /// Tells the watchdog that the client works.
  void NoteActivity() const;

  RingAccess Rings() const { return RingAccess(rings_mutex_, rings_); }

  /// Waits until the server has dealt with a change. False when the time ran out, the server ended or it `is_put_off`.
  bool AwaitServer(
      const server::SharedWord<server::ChangeFlag>& flag, std::chrono::milliseconds timeout,
      const std::function<bool()>& is_put_off = [] { return false; }) const;

 private:
  static constexpr int kNoSlot = 0;
  static constexpr int kNotEstablished = -1;

  int ClaimSlot(server::ConnectKind kind);
  /// This and the next need the table lock.
  int ReserveSlot() const;
  void Occupy(int slot, server::ConnectKind kind);
  /// Whether the server has taken notice of the client, or is at least still there after some time.
  bool IsNoticed() const;
  bool HasThisProgram(int slot) const;
  int LowestFreeInstance() const;
  int MapRings();

  const std::unique_ptr<server::SharedState> state_;
  const platform::WindowId window_;
  const bool polled_events_;
  const bool starts_server_;
  const QString program_path_;
  /// Held while `slot_` changes; taken after the table lock.
  mutable std::recursive_mutex slot_mutex_;
  std::atomic<int> slot_ = kNoSlot;
  bool release_is_due_ = false;
  std::atomic<int> kind_ = kNotEstablished;
  mutable std::atomic<std::chrono::steady_clock::time_point> server_trusted_until_{};
  mutable std::shared_mutex rings_mutex_;
  std::optional<platform::NamedMapping> rings_;
};

}  // namespace qelora::dataport
