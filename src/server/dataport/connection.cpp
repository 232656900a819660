#include "server/dataport/connection.h"

#include <algorithm>
#include <bitset>
#include <stdexcept>

#include "platform/folders.h"
#include "platform/program.h"
#include "platform/text.h"
#include "platform/waiting.h"
#include "server/dataport/codes.h"
#include "server/dataport/server_starter.h"
#include "server/shared/clients.h"

namespace qelora::dataport {

using namespace std::chrono_literals;
using server::SlotState;

namespace {

using Clock = std::chrono::steady_clock;

constexpr auto kServerTrustedFor = 1ms;
constexpr auto kServerStartTimeout = 90s;
constexpr auto kServerPollStep = 5ms;
/// The server looks at its clients every 10 ms, but not while it restarts the modules or is stopped.
constexpr auto kNoticePatience = 500ms;

/// Of a path that is too long for the slot the end is kept, which names the program.
QString SlotProgramPath() {
  constexpr qsizetype kLongest = std::extent_v<decltype(server::ClientSlotS::program_path)> - 1;
  return platform::ProgramPath().toLower().right(kLongest);
}

}  // namespace

RingAccess::RingAccess(std::shared_mutex& mutex, const std::optional<platform::NamedMapping>& mapping) : lock_(mutex) {
  if (mapping) samples_ = {mapping->As<float>(), mapping->Bytes().size() / sizeof(float)};
}

std::span<float> RingAccess::Ring(const server::PhysChanS& descriptor, int decade) const {
  const std::int64_t offset = descriptor.RingOffset[decade];
  const std::int64_t size = server::kRingSizes[decade];
  if (offset < 0 || offset + size > std::ssize(samples_)) return {};
  return samples_.subspan(offset, size);
}

Connection::Connection(platform::WindowId window, bool polled_events, bool starts_server)
    : state_(server::SharedState::Open()),
      window_(window),
      polled_events_(polled_events),
      starts_server_(starts_server),
      program_path_(SlotProgramPath()) {
  if (state_ && window != platform::kNoWindow) return;
  const QString reason = "нет доступа к рабочей папке " + platform::RuntimeFolder();
  throw std::runtime_error(reason.trimmed().toStdString());
}

int Connection::Attach(server::ConnectKind kind) {
  if (release_is_due_ && !Release() && release_is_due_) return ConnectCode::kServerTimedOut;
  if (slot_ == kNoSlot) {
    if (const int code = ClaimSlot(kind); code != Code::kOk) return code;
  }
  Slot()->kind = kind;
  return MapRings();
}

void Connection::Establish(server::ConnectKind kind) {
  Slot()->just_connected = 1;
  kind_ = static_cast<int>(kind);
}

bool Connection::Release() {
  kind_ = kNotEstablished;
  {
    const std::unique_lock lock(rings_mutex_);
    rings_.reset();
  }
  // Before the lock, which a stopped client may keep: what this one has queued must not play on meanwhile.
  if (const server::ClientHoldings* holdings = Holdings(); holdings && holdings->window == window_) {
    for (int channel = 0; channel < server::kMaxDacChannels; ++channel) {
      if (holdings->dac_requests[channel] > 0) state_->ledger().dac_abandoned[channel] = 1;
    }
  }
  const auto lock = state_->AwaitTables();
  release_is_due_ = !lock;
  if (!lock) return false;
  const std::lock_guard slot_lock(slot_mutex_);
  const int slot = slot_.exchange(kNoSlot);
  if (slot == kNoSlot || state_->ledger().holdings[slot].window != window_) return false;
  const bool was_connected = info().ClientSlot[slot].state == SlotState::kConnected;
  server::ReleaseClient(*state_, slot);
  return was_connected;
}

int Connection::ClaimSlot(server::ConnectKind kind) {
  auto tables = state_->AwaitTables();
  if (!tables) return ConnectCode::kServerTimedOut;
  const int slot = ReserveSlot();
  tables.unlock();
  if (slot == kNoSlot) return ConnectCode::kNoFreeSlot;

  ServerStarter starter(*state_, window_);
  int code = ConnectCode::kServerTimedOut;
  const auto settled = [&] {
    {
      const auto lock = state_->AwaitTables();
      if (!lock) return true;
      if (starter.IsServerReady()) Occupy(slot, kind);
    }
    if (slot_ != kNoSlot) {
      if (IsNoticed()) {
        code = Code::kOk;
        return true;
      }
      // It was dying, and the next one is waited for.
      const std::lock_guard slot_lock(slot_mutex_);
      info().ClientSlot[slot].state = SlotState::kReserved;
      slot_ = kNoSlot;
    }
    if (!starts_server_ || starter.IsServerHeldUp()) return true;
    if (starter.StartIfNobodyDoes()) return false;
    code = ConnectCode::kServerNotStarted;
    return true;
  };
  platform::PollUntil(settled, kServerStartTimeout, kServerPollStep);
  // A reserved slot holds nothing, so giving it back needs no lock.
  if (code != Code::kOk) info().ClientSlot[slot].state = SlotState::kFree;
  return code;
}

int Connection::ReserveSlot() const {
  // Dead clients are normally left to the server, which journals them.
  for (const bool evict_dead : {false, true}) {
    for (int slot = server::kFirstClientSlot; slot < server::kClientSlots; ++slot) {
      if (evict_dead) server::ReleaseClientIfDead(*state_, slot);
      if (info().ClientSlot[slot].state != SlotState::kFree) continue;
      state_->ledger().holdings[slot].dac_requests = {};
      state_->ledger().holdings[slot].window = window_;
      info().ClientSlot[slot].state = SlotState::kReserved;
      return slot;
    }
  }
  return kNoSlot;
}

void Connection::Occupy(int slot, server::ConnectKind kind) {
  server::ClientSlotS& record = info().ClientSlot[slot];
  record.kind = kind;
  record.window = polled_events_ ? platform::kNoWindow : window_;
  record.reading = 0;
  platform::WriteField(record.program_path, program_path_);
  record.just_connected = 1;
  record.module_opened = {};
  record.pending_notice = 0;
  record.activity = 0;
  record.activity_baseline = 0;
  record.instance = LowestFreeInstance();
  record.state = SlotState::kConnected;
  const std::lock_guard slot_lock(slot_mutex_);
  slot_ = slot;
}

bool Connection::IsNoticed() const {
  // A server that was killed keeps its window for a moment, and with it the look of a living one.
  platform::PollUntil([this] { return Slot()->just_connected == 0 || !ProbeServer(); }, kNoticePatience, 1ms);
  return ProbeServer();
}

bool Connection::HasThisProgram(int slot) const {
  const server::ClientSlotS& record = info().ClientSlot[slot];
  return record.state == SlotState::kConnected && platform::ReadField(record.program_path) == program_path_;
}

int Connection::LowestFreeInstance() const {
  std::bitset<server::kClientSlots + 1> used;
  for (int slot = server::kFirstClientSlot; slot < server::kClientSlots; ++slot) {
    // The channels of a dead copy must be gone before its number, and so their identities, are given out again.
    if (!HasThisProgram(slot) || server::ReleaseClientIfDead(*state_, slot)) continue;
    used.set(std::clamp(info().ClientSlot[slot].instance, 0, server::kClientSlots));
  }
  int instance = 1;
  while (used[instance]) ++instance;
  return instance;
}

int Connection::CountSameProgram() const {
  int count = 0;
  for (int slot = server::kFirstClientSlot; slot < server::kClientSlots; ++slot) {
    count += HasThisProgram(slot) && !server::HasDeadClient(*state_, slot);
  }
  return count;
}

int Connection::MapRings() {
  const std::unique_lock lock(rings_mutex_);
  if (rings_) return Code::kOk;
  auto rings = platform::NamedMapping::OpenExisting(server::kRingMappingName);
  if (!rings) return ConnectCode::kNoRings;
  if (rings->Bytes().size() < server::kRingMappingBytes) return ConnectCode::kRingsUnusable;
  rings_ = std::move(rings);
  Slot()->ring_mapping = Slot()->ring_view = 1;
  return Code::kOk;
}

server::ClientSlotS* Connection::Slot() const {
  const int slot = slot_;
  return slot == kNoSlot ? nullptr : &info().ClientSlot[slot];
}

server::ClientHoldings* Connection::Holdings() const {
  const int slot = slot_;
  return slot == kNoSlot ? nullptr : &state_->ledger().holdings[slot];
}

bool Connection::ProbeServer() const {
  const bool exists = platform::IsWindow(info().ServerWnd);
  server_trusted_until_ = exists ? Clock::now() + kServerTrustedFor : Clock::time_point();
  return exists;
}

bool Connection::HasServer() const {
  if (info().ServerAlive != server::ServerState::kRunning) return false;
  return Clock::now() < server_trusted_until_.load() || ProbeServer();
}

int Connection::Check() const {
  if (slot_ == kNoSlot) return Code::kNotConnected;
  return HasServer() ? Code::kOk : Code::kNoServer;
}

int Connection::CheckChannel(int channel) const {
  if (const int code = Check(); code != Code::kOk) return code;
  if (channel < 0) return Code::kIndexNegative;
  return channel < ChannelCount() ? Code::kOk : Code::kIndexTooLarge;
}

int Connection::ChannelCount() const {
  return std::clamp(info().QuanChan.Load(), 0, server::kMaxChannels);
}

void Connection::NoteActivity() const {
  if (server::ClientSlotS* slot = Slot()) slot->activity.Add(1);
}

bool Connection::AwaitServer(const server::SharedWord<server::ChangeFlag>& flag, std::chrono::milliseconds timeout,
                             const std::function<bool()>& is_put_off) const {
  bool done = false;
  platform::PollUntil([&] { return (done = flag == server::ChangeFlag::kDone) || is_put_off() || !HasServer(); },
                      timeout, kServerPollStep);
  return done;
}

}  // namespace qelora::dataport
