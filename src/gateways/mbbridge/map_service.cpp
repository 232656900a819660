#include "gateways/mbbridge/map_service.h"

#include <algorithm>
#include <atomic>

namespace qelora::mbbridge {
namespace {

using formats::MapState;
using formats::ModbusStatus;

constexpr int kBoardItself = -1;
constexpr int kLastAddressableNode = 255;
/// An area is whole with so many bytes; the rest of its room is for the last piece.
constexpr qsizetype kFullAreaBytes = 16'384;
constexpr std::chrono::seconds kPieceTime{2};
constexpr int kMostRetries = 10;
/// A new request waits so many ticks for a read that is still running.
constexpr int kLongestReadTicks = 50;
constexpr std::chrono::seconds kNodeChangeTime{1};
/// After that a question is asked again: its interface may have been opened anew, or its answer be out of date.
constexpr std::chrono::seconds kLongestQuestion{10};

bool HasOwnStructures(const InterfaceEntry& entry) {
  return entry.description == "vintoau" || entry.description == "vintoaur" ||
         entry.description == formats::kGatewayDescription;
}

bool ChangeState(formats::SensorMap& map, MapState from, MapState to) {
  return map.State().compare_exchange_strong(from, to);
}

}  // namespace

SensorTransfer MapService::Read::Request(int chunk_registers) const {
  using enum formats::ModbusFunction;
  const bool reads_values = state == MapState::kReadingValues;
  const auto start = static_cast<int>((reads_values ? areas.values : areas.descriptions).size() / 2);
  SensorTransfer request{
      {target.address.node, reads_values ? kReadHoldingRegisters : kReadDescriptions, start, chunk_registers}, 0, true};
  request.is_patient = true;
  return request;
}

MapService::MapService(formats::SensorMap& map, InterfaceTable& interfaces, InterfaceBoards& boards,
                       SensorTable& sensors, const ChannelExchange& exchange, const SensorLog& log,
                       const platform::Clock& clock)
    : map_(map),
      interfaces_(interfaces),
      boards_(boards),
      sensors_(sensors),
      exchange_(exchange),
      log_(log),
      clock_(clock) {}

void MapService::FollowState() {
  if (clock_.Now() < pause_end_) return;
  const MapState state = map_.State();
  if (state == MapState::kWriteRequested) {
    Write();
  } else if (state == MapState::kReadRequested && (!read_ || read_->ticks >= kLongestReadTicks)) {
    BeginRead();
  } else if (read_) {
    ++read_->ticks;
    if (state == MapState::kReadRequested) read_->retries = 0;
    if (clock_.Now() - read_->asked > kPieceTime) RetryRead();
  }
}

/// Empty when the request names no published channel and no interface.
std::optional<MapService::Target> MapService::RequestedTarget() {
  SensorAddress address{std::atomic_ref(map_.interface), std::atomic_ref(map_.node)};
  if (const int channel = std::atomic_ref(map_.channel); channel >= 0) {
    const std::optional<PublishedSensor> published = exchange_.FindPublished(channel);
    map_.channel_id = published ? published->channel_id : -1;
    if (!published) return std::nullopt;
    address = published->sensor;
  }
  if (address.interface < 0 || address.interface >= std::ssize(interfaces_)) return std::nullopt;
  const InterfaceEntry& entry = interfaces_[address.interface];
  if (!entry.IsInUse() || address.node < kBoardItself || address.node > kLastAddressableNode) return std::nullopt;
  if (address.node == kBoardItself && HasOwnStructures(entry)) address.node = kControllerNode;
  return Target{address, entry.serial};
}

void MapService::BeginRead(std::optional<int> new_node) {
  read_.reset();
  std::optional<Target> target = RequestedTarget();
  if (!target) {
    ChangeState(map_, MapState::kReadRequested, MapState::kIdle);
    return;
  }
  if (new_node) {
    target->address.node = *new_node;
    // Until it is found there, another sensor could get the same address.
    interfaces_[target->address.interface].nodes_to_probe.push_front(*new_node);
  }
  if (target->IsBoard()) {
    const LineWord line = boards_.LineOf(target->address.interface);
    Finish(MapState::kReadRequested, {*target, BuildBoardPage({line.Baud(), line.Parity(), target->interface_serial})});
    return;
  }
  shown_.reset();
  read_ = Read{*target};
  map_.interface = target->address.interface;
  map_.node = target->address.node;
  map_.retries = 0;
  map_.done = 0;
  ShowAreas({});
  ChangeState(map_, MapState::kReadRequested, read_->state);
  AskForPiece();
}

void MapService::AskForPiece() {
  InterfaceEntry& entry = interfaces_[read_->target.address.interface];
  const SensorTransfer request = read_->Request(entry.ChunkRegisters());
  if (entry.serial == read_->target.interface_serial) entry.EnqueueRequest(request);
  read_->asked = clock_.Now();
  map_.request_time_s = std::chrono::duration<double>(read_->asked.time_since_epoch()).count();
  map_.request_start = request.start_register;
  map_.request_count = request.register_count;
  map_.request_function = static_cast<int>(request.function);
}

void MapService::RetryRead() {
  map_.retries = ++read_->retries;
  read_->retries < kMostRetries ? AskForPiece() : EndRead(false);
}

void MapService::MapTransferStep(int interface, const SensorTransfer& reply) {
  if (IsHeaderRead(reply)) {
    // Two sensors that stand there already damage each other's replies.
    const bool is_answered = reply.status == ModbusStatus::kGood || reply.status == ModbusStatus::kBadCrc;
    if (question_ && question_->address == SensorAddress{interface, reply.node}) question_->is_answered = is_answered;
    return;
  }
  if (!read_ || reply.status != ModbusStatus::kGood) return;
  // A request that was repeated may be answered twice.
  const SensorTransfer awaited = read_->Request(reply.register_count);
  if (read_->target.address != SensorAddress{interface, reply.node} || reply.function != awaited.function ||
      reply.start_register != awaited.start_register) {
    return;
  }

  const bool reads_values = read_->state == MapState::kReadingValues;
  QByteArray& area = (reads_values ? read_->areas.values : read_->areas.descriptions).append(reply.Data());
  const bool is_whole = area.size() >= kFullAreaBytes || reply.data_length < 2 * reply.register_count;
  if (!reads_values && area.startsWith("\xFF\xFF\xFF\xFF")) return EndRead(false);  // The sensor has no descriptions.
  if (!reads_values && is_whole) return EndRead(true);
  if (is_whole) {
    read_->state = MapState::kReadingDescriptions;
    if (map_.State() == MapState::kReadingValues) ShowAreas(read_->areas);
    ChangeState(map_, MapState::kReadingValues, read_->state);
  }
  AskForPiece();
}

void MapService::EndRead(bool is_whole) {
  Read read = *std::exchange(read_, std::nullopt);
  if (!is_whole) {
    ChangeState(map_, read.state, MapState::kIdle);
    return;
  }
  sensors_.RefreshChannels(read.target.address, read.areas.values);
  Finish(read.state, {read.target, std::move(read.areas)});
}

void MapService::ShowAreas(const ParameterAreas& areas) {
  std::ranges::fill(std::ranges::copy(areas.values, map_.values.begin()).out, map_.values.end(), '\0');
  std::ranges::fill(std::ranges::copy(areas.descriptions, map_.descriptions.begin()).out, map_.descriptions.end(),
                    '\0');
  map_.value_bytes = static_cast<std::int32_t>(areas.values.size());
  map_.description_bytes = static_cast<std::int32_t>(areas.descriptions.size());
}

void MapService::Finish(MapState from, Shown shown) {
  if (map_.State() != from) return;
  ShowAreas(shown.areas);
  shown_ = std::move(shown);
  map_.done = 1;
  ChangeState(map_, from, MapState::kIdle);
}

/// The state stays during a pause, and so this runs again after it: with nothing to send, unless more was edited.
void MapService::Write() {
  read_.reset();
  const std::optional<Target> target = RequestedTarget();
  const bool is_resumed = std::exchange(pause_end_, {}) != Time();
  std::optional<int> new_node;
  if (shown_ && target == shown_->target) {
    const QByteArray edited(map_.values.data(), shown_->areas.values.size());
    target->IsBoard() ? WriteBoard(edited) : WriteSensor(edited);
    new_node = shown_->new_node;
  } else if (!is_resumed) {
    LogRefusal(target.value_or(Target()).address, "прочитаны параметры другого датчика");
  }
  if (pause_end_ != Time()) return;
  map_.done = 0;
  if (ChangeState(map_, MapState::kWriteRequested, MapState::kReadRequested) && new_node) BeginRead(new_node);
}

void MapService::WriteBoard(QByteArrayView edited) {
  const SensorAddress address = shown_->target.address;
  const BoardSettings wanted = ReadBoardPage(edited);
  const LineWord present = boards_.LineOf(address.interface);
  if (wanted.baud == present.Baud() && wanted.parity == present.Parity()) return;
  const std::optional<LineWord> line = LineWord::Of(wanted.baud, wanted.parity);
  if (!line || !boards_.ReopenInterfaceBoard(address.interface, *line))
    LogRefusal(address, "плата не приняла настройку порта");
}

void MapService::WriteSensor(QByteArrayView edited) {
  const SensorAddress address = shown_->target.address;
  const Sensor* const sensor = sensors_.Find(address);
  const std::uint64_t serial = sensor && sensor->identity ? sensor->identity->Serial() : 0;
  ParameterWrite plan =
      PlanParameterWrite(shown_->areas, edited, address.node, serial, interfaces_[address.interface].ChunkRegisters());
  if (plan.requests.empty()) return;
  if (serial == 0) return LogRefusal(address, "серийный номер датчика неизвестен");
  if (const std::optional<int> node = plan.new_node) {
    // One that has not been found yet may stand there too.
    const bool may_move = sensors_.MayMove(*sensor, *node, clock_.Now());
    const std::optional<bool> is_taken = may_move ? DoesAnswer({address.interface, *node}) : true;
    if (!is_taken) {
      pause_end_ = clock_.Now();
      return;
    }
    if (*is_taken) return LogRefusal(address, QString("адрес %1 недопустим или занят").arg(*node));
  }

  Enqueue(address.interface, plan.requests);
  if (!plan.requests_after_move.empty()) {
    late_writes_.push_back({clock_.Now() + kNodeChangeTime, address.interface, std::move(plan.requests_after_move)});
    plan.pause += kNodeChangeTime;
  }
  if (plan.pause.count() > 0) pause_end_ = clock_.Now() + plan.pause;
  shown_->areas.values = plan.values;
  if (plan.new_node) shown_->new_node = plan.new_node;
  sensors_.RefreshChannels(address, plan.values);
}

std::optional<bool> MapService::DoesAnswer(SensorAddress address) {
  const Time now = clock_.Now();
  if (!question_ || question_->address != address || now - question_->asked > kLongestQuestion) {
    SensorTransfer request = HeaderRead(address.node, 0);
    request.map_transfer = request.is_patient = true;
    if (!interfaces_[address.interface].EnqueueRequest(request)) return false;  // Nor can anything be written.
    question_ = {address, now};
  }
  const std::optional<bool> is_answered = question_->is_answered;
  if (is_answered) question_.reset();
  return is_answered;
}

void MapService::ForwardWrites() {
  std::erase_if(late_writes_, [this](const LateWrite& write) {
    if (clock_.Now() < write.due) return false;
    Enqueue(write.interface, write.requests);
    return true;
  });
  for (int interface = 0; auto& slots_of_interface : map_.write_slots) {
    const auto slot =
        std::ranges::find_if(slots_of_interface, [](auto& each) { return std::atomic_ref(each.pending) == 1; });
    if (slot != slots_of_interface.end()) TakeWriteSlot(interface, *slot);
    ++interface;
  }
}

void MapService::TakeWriteSlot(int interface, formats::WriteSlot& slot) {
  const formats::WriteSlot taken = slot;
  std::atomic_ref(slot.pending) = 0;
  if (!interfaces_[interface].IsInUse() || taken.board_serial != interfaces_[interface].serial) return;
  if (taken.node < 0 || taken.node > kLastAddressableNode || taken.byte_offset < 0 || taken.byte_count < 2 ||
      taken.byte_count > std::ssize(taken.data)) {
    return LogRefusal({interface, taken.node}, "недопустимый адрес или длина");
  }
  Enqueue(interface, std::array{formats::WriteRegistersRequest(taken.node, taken.byte_offset / 2,
                                                               {taken.data, taken.byte_count})});
}

void MapService::Enqueue(int interface, std::span<const formats::ModbusTransfer> writes) {
  for (const formats::ModbusTransfer& write : writes) {
    if (!interfaces_[interface].EnqueueRequest({write}))
      return LogRefusal({interface, write.node}, "интерфейс недоступен");
  }
}

void MapService::LogRefusal(SensorAddress sensor, const QString& reason) const {
  log_.Fault(sensor, "Запись не выполнена: " + reason);
}

}  // namespace qelora::mbbridge
