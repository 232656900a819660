#include "qxadc/client.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "platform/network.h"
#include "qxadc/connection.h"

namespace qelora::qxadc::client {
namespace {

using Clock = std::chrono::steady_clock;

/// A scan makes thousands of calls: when the host cannot be started, or does not greet, only the first of them tries.
constexpr std::chrono::seconds kPauseAfterFailedStart{1};

struct OpenModule {
  int count = 0;
  std::uint64_t instance = 0;
};

/// What holds for one installation.
struct Session {
  std::string runtime_folder;
  std::shared_ptr<Connection> connection{};
  bool has_tried_start = false;
  Clock::time_point next_start{};
  std::map<Address, OpenModule> opens{};
};

struct Process {
  std::mutex mutex;
  Session session;
  std::map<const std::int16_t*, SharedMemory> rings;
  std::atomic<bool> leaves_nothing_on = false;
};

Process& ThisProcess();

/// Runs as the process exits, when another thread may be stuck in a call.
void SayFarewell() {
  if (ThisProcess().leaves_nothing_on) return;
  const std::unique_lock lock(ThisProcess().mutex, std::try_to_lock);
  if (lock && ThisProcess().session.connection) ThisProcess().session.connection->SayFarewell();
}

/// Never destroyed, as threads may still call while the process exits.
Process& ThisProcess() {
  static Process& process = *new Process;
  static const int registration = std::atexit(SayFarewell);
  std::ignore = registration;
  return process;
}

enum class Restart { kNo, kYes };

/// The live connection, or null. The first call starts the host; later ones do that only when asked to.
std::shared_ptr<Connection> Connect(Restart restart = Restart::kNo) {
  const std::scoped_lock lock(ThisProcess().mutex);
  Session& session = ThisProcess().session;
  if (const char* folder = std::getenv("QELORA_RUNTIME"); folder && session.runtime_folder != folder) {
    session = {.runtime_folder = folder};
  }
  if (session.connection && session.connection->IsAlive()) return session.connection;
  const Clock::time_point begin = Clock::now();
  if (begin < session.next_start) return nullptr;

  const bool start = !std::exchange(session.has_tried_start, true) || restart == Restart::kYes;
  session.connection = start ? Connection::AttachOrStart() : Connection::Attach();
  const bool was_costly = start || Clock::now() - begin > kPauseAfterFailedStart;
  if (was_costly && !session.connection) session.next_start = Clock::now() + kPauseAfterFailedStart;
  return session.connection;
}

/// Whether that was the last open.
bool CountClose(Address address, Closing closing) {
  const std::scoped_lock lock(ThisProcess().mutex);
  auto& opens = ThisProcess().session.opens;
  const auto open = opens.find(address);
  if (open == opens.end() || (closing == Closing::kOneOpen && --open->second.count > 0)) return false;
  opens.erase(open);
  return true;
}

/// More than a host that runs can need: an open may use its time-out twice, and a stop its own nine times.
std::chrono::milliseconds LongestTimeOf(const LinkRequest& link) {
  using std::chrono::milliseconds;
  return std::chrono::minutes(2) + 2 * milliseconds(std::max(link.open_timeout_ms, 0)) +
         10 * milliseconds(std::max(link.timeout_ms, 0));
}

}  // namespace

Status Open(Address address) {
  const auto state = Connect(Restart::kYes) ? State(address) : std::nullopt;
  if (!state) return kNotReady;
  const std::scoped_lock lock(ThisProcess().mutex);
  OpenModule& open = ThisProcess().session.opens[address];
  if (open.instance != state->instance) open = {.instance = state->instance};
  ++open.count;
  return kOk;
}

Status Close(Address address, Closing closing) {
  if (!CountClose(address, closing)) return kOk;
  const auto state = Find(address);
  if (state && state->block.exclusive) Call({.operation = Operation::kReleaseExclusive, .address = address});
  return kOk;
}

bool HoldsOutdatedOpen(const ModuleState& state) {
  const std::scoped_lock lock(ThisProcess().mutex);
  const auto& opens = ThisProcess().session.opens;
  const auto open = opens.find(state.address);
  return open != opens.end() && open->second.instance != state.instance;
}

std::optional<ModuleState> Find(Address address) {
  const auto connection = Connect();
  return connection ? connection->Read(address) : std::nullopt;
}

std::optional<ModuleState> State(Address address) {
  auto state = Find(address);
  if (state && state->link != kLinkReady) state.reset();
  return state;
}

Reply Call(const Request& request, platform::FileDescriptor* descriptor) {
  const auto connection = Connect();
  if (!connection || !connection->Read(request.address)) return {.status = kNotReady};
  return connection->Call(request, descriptor);
}

void LeaveNothingOn() {
  ThisProcess().leaves_nothing_on = true;
}

Status Edit(Address address, Operation operation, const std::function<Status(DeviceInfoBlock&)>& change) {
  for (;;) {
    const auto state = State(address);
    if (!state) return kNotReady;
    Request request{.operation = operation,
                    .address = address,
                    .leaves_nothing_on = ThisProcess().leaves_nothing_on,
                    .revision = state->revision,
                    .block = state->block};
    if (const Status refusal = change(request.block); refusal != kOk) return refusal;
    if (const Reply reply = Call(request); !reply.stale) return reply.status;
  }
}

LinkReply CallLink(Address slot, const LinkRequest& link, const DeviceInfoBlock& block) {
  const auto connection = Connect(link.operation == LinkOperation::kClose ? Restart::kNo : Restart::kYes);
  if (!connection) return {.result = link.operation == LinkOperation::kClose ? kOk : kNotReady};
  platform::FileDescriptor socket;
  const Status status =
      connection->Call({.operation = Operation::kLink, .address = slot, .block = block, .link = link}, &socket).status;
  if (status != kOk || !socket) return {.result = status != kOk ? status : kNotReady};
  if (!platform::WaitForEvents(socket.Get(), POLLIN, platform::DeadlineIn(LongestTimeOf(link)), {})) {
    return {.result = kTimeOut};
  }
  LinkReply reply;
  return ReceivePacket(socket.Get(), &reply, sizeof reply) ? reply : LinkReply{.result = kNotReady};
}

LinkRecord EthernetLink(Address slot) {
  const auto connection = Connect();
  if (!connection) return {};
  LinkRecord record = connection->Links().Read(slot);
  if (record.state != kLinkNotOpen) return record;
  const auto module = connection->Read(slot);
  return {.state = module && module->block.connection_kind == ConnectionKind::kNetwork ? module->link : kLinkNotOpen};
}

LinkState BluetoothLink(Address slot) {
  const auto connection = Connect();
  const std::optional<int> number =
      BluetoothSlotOf(slot.dsp, connection ? connection->Links().SelectedNumber(slot.type) : std::nullopt);
  if (!number) return kLinkNoSuchSlot;
  return connection ? connection->Links().Read({slot.type, *number}).state : kLinkNotOpen;
}

Status GiveSignOfLife(Address address) {
  const auto connection = Connect();
  return connection && connection->GiveSignOfLife(address) ? kOk : kNotReady;
}

Status MapRing(Address address, Side side, std::int16_t** ring, int* size_words) {
  const auto state = State(address);
  if (!state) return kNotReady;
  const int words = side == Side::kAdc ? state->block.adc_ring_words : state->block.dac_ring_words;
  platform::FileDescriptor file;
  const Reply reply = Call({.operation = Operation::kGetBuffer, .address = address, .side = side}, &file);
  if (reply.status != kOk) return reply.status;
  auto memory = SharedMemory::Map(std::move(file), words * sizeof(std::int16_t));
  if (!memory) return kNoMapping;
  *ring = memory->As<std::int16_t>();
  *size_words = words;
  const std::scoped_lock lock(ThisProcess().mutex);
  ThisProcess().rings.emplace(*ring, std::move(*memory));
  return kOk;
}

Status UnmapRing(const std::int16_t* ring) {
  const std::scoped_lock lock(ThisProcess().mutex);
  return ThisProcess().rings.erase(ring) > 0 ? kOk : kBadArgument;
}

}  // namespace qelora::qxadc::client
