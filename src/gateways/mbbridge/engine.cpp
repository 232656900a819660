#include "gateways/mbbridge/engine.h"

#include <algorithm>
#include <stdexcept>

namespace qelora::mbbridge {
namespace {

constexpr std::chrono::milliseconds kTickPeriod{500};
constexpr std::chrono::milliseconds kWritePeriod{50};

platform::NamedMapping OpenZeroed(const char* name, std::size_t size, std::size_t reserved) {
  auto mapping = platform::NamedMapping::Open(name, size, {}, platform::NamedMapping::Room::kOnRequest);
  // Another program may have kept it since our last run.
  if (mapping && !mapping->IsFresh()) mapping->Discard(0, size);
  if (!mapping || (reserved > 0 && !mapping->Reserve(0, reserved))) {
    throw std::runtime_error(QString("не удаётся создать %1: %2").arg(name, qt_error_string()).toStdString());
  }
  return std::move(*mapping);
}

formats::SensorMap& MapIn(const SensorMappings& mappings) {
  return *mappings.sensors.As<formats::SensorMap>();
}

}  // namespace

SensorMappings SensorMappings::Open() {
  return {OpenZeroed(formats::kSensorMapName, sizeof(formats::SensorMap), sizeof(formats::SensorMap)),
          OpenZeroed(formats::kEventMapName, sizeof(formats::EventMap), 0)};
}

Engine::Engine(const SensorMappings& mappings, Surroundings surroundings, ChannelExchange& exchange,
               const platform::Clock& clock)
    : clock_(clock),
      news_([this] { Serve(); }),
      log_(interfaces_, clock),
      events_(mappings.events),
      sensors_(interfaces_, MapIn(mappings), events_, exchange, log_),
      replies_(interfaces_, sensors_, events_, log_, clock),
      boards_(surroundings.boards, interfaces_, MapIn(mappings), sensors_, clock, [this] { news_.Ring(); }),
      gateways_(std::move(surroundings.addresses), interfaces_, MapIn(mappings), sensors_, replies_, clock,
                [this] { news_.Ring(); }),
      map_service_(MapIn(mappings), interfaces_, boards_, sensors_, exchange, log_, clock) {
  boards_.EnumerateInterfaceBoards();
  poll_timer_.setTimerType(Qt::PreciseTimer);
  poll_timer_.setSingleShot(true);
  poll_timer_.callOnTimeout([this] { Serve(); });
  write_timer_.callOnTimeout([this] {
    map_service_.ForwardWrites();
    Serve();
  });
  write_timer_.setInterval(kWritePeriod);
  tick_timer_.callOnTimeout([this] { Tick(); });
  tick_timer_.start(kTickPeriod);
}

void Engine::Tick() {
  Serve();  // After a suspension of the process, what came meanwhile counts before any time-out.
  sensors_.DropSilentSensors(clock_.Now());
  if (boards_.TakeChange() || probed_node_ == kLastNode) {
    probed_node_ = 0;
    boards_.EnumerateInterfaceBoards();
  }
  ProbeNextNode();
  gateways_.ApplyGatewayEnable();
  map_service_.FollowState();
  Serve();

  // Without an interface there is nothing to write to, and no reason to wake up so often.
  if (std::ranges::none_of(interfaces_, &InterfaceEntry::IsInUse)) {
    write_timer_.stop();
    map_service_.ForwardWrites();
  } else if (!write_timer_.isActive()) {
    write_timer_.start();
  }
}

void Engine::ProbeNextNode() {
  ++probed_node_;
  for (InterfaceEntry& entry : interfaces_) {
    if (!entry.IsWorking() || std::ranges::count(entry.nodes_to_probe, probed_node_) != 0) continue;
    entry.nodes_to_probe.push_back(probed_node_);
  }
}

void Engine::Serve() {
  gateways_.TakeNews();
  Time next_poll = Time::max();
  for (int interface = 0; interface < std::ssize(interfaces_); ++interface) {
    const InterfaceEntry& entry = interfaces_[interface];
    if (!entry.link) continue;
    if (const std::optional<SensorTransfer> reply = entry.link->TakeReply()) TakeReply(interface, *reply);
    if (!entry.link->IsFree()) continue;
    if (const std::optional<SensorTransfer> request = NextRequest(interface)) {
      entry.link->Send(*request);
    } else if (entry.kind != InterfaceKind::kGateway) {
      next_poll = std::min(next_poll, sensors_.NextPollTime(interface));
    }
  }
  if (next_poll == Time::max()) return;
  poll_timer_.start(std::chrono::ceil<std::chrono::milliseconds>(std::max(next_poll - clock_.Now(), Time::duration())));
}

void Engine::TakeReply(int interface, const SensorTransfer& reply) {
  if (reply.map_transfer) {
    replies_.NoteTakenSamples(interface, reply);
    return map_service_.MapTransferStep(interface, reply);
  }
  PrintTransferError(interface, reply);
  if (auto next = replies_.ProcessSensorReply(interface, reply)) {
    next->is_patient = reply.status == formats::ModbusStatus::kGood;  // The next step of a sensor that is there.
    interfaces_[interface].EnqueueRequest(*next);
  }
}

/// Polls and other requests take turns, so that neither a long walk nor a busy sensor holds up the other kind. The
/// sensors behind a gateway send their samples unasked.
std::optional<SensorTransfer> Engine::NextRequest(int interface) {
  InterfaceEntry& entry = interfaces_[interface];
  if (entry.kind == InterfaceKind::kGateway) return NextWaitingRequest(interface);
  if (std::exchange(entry.polled_last, false)) {
    if (auto request = NextWaitingRequest(interface)) return request;
  }
  std::optional<SensorTransfer> poll = sensors_.SchedulePoll(interface, clock_.Now());
  entry.polled_last = poll.has_value();
  return poll ? poll : NextWaitingRequest(interface);
}

/// Probes come last: each of an empty address costs a whole time-out.
std::optional<SensorTransfer> Engine::NextWaitingRequest(int interface) {
  InterfaceEntry& entry = interfaces_[interface];
  if (!entry.requests.empty()) {
    const SensorTransfer request = entry.requests.front();
    entry.requests.pop_front();
    return request;
  }
  while (!entry.nodes_to_probe.empty()) {
    const int node = entry.nodes_to_probe.front();
    entry.nodes_to_probe.pop_front();
    if (const auto probe = sensors_.Probe({interface, node})) return probe;
  }
  return std::nullopt;
}

}  // namespace qelora::mbbridge
