#include "gateways/mbbridge/sensor_table.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "formats/sensor_pages.h"
#include "platform/bytes.h"
#include "platform/text.h"

namespace qelora::mbbridge {
namespace {

constexpr std::chrono::seconds kLongestSilence{20};
/// Between two looks at the silent sensors, unless the program stood still.
constexpr std::chrono::seconds kLongestCheckPeriod{2};
/// A sensor that is silent for so long may only answer too late.
constexpr std::chrono::seconds kPatiencePeriod{1};
/// Nobody exchanges a sensor for another in less.
constexpr std::chrono::seconds kShortestExchange{2};
/// So long the answer to a question may take once it has been sent.
constexpr std::chrono::seconds kLongestAnswer{2};
constexpr int kMostLostAnswers = 10;
/// After a read of events that brought none.
constexpr std::chrono::milliseconds kEventReadPause{20};
/// A value and the rate, or a value alone.
constexpr int kUndeterminedRegisters = 4;
constexpr int kSingleValueRegisters = 2;

/// On an SPI board one poll fetches many samples, if the sensor keeps them. On a line its polls come a little slower
/// than its samples, and so at all moments between two: that tells when these were made.
Time::duration PollInterval(InterfaceKind kind, SampleMode mode, double rate_hz) {
  constexpr double kLongestS = 3600;
  constexpr double kSamplesBetweenPolls = 1.1;
  double seconds = (mode == SampleMode::kBlock ? kSamplesBetweenPolls : 1) / rate_hz;
  if (kind == InterfaceKind::kSpi && mode != SampleMode::kSingleValue) {
    seconds = rate_hz <= 10                        ? std::min(2 / rate_hz, 0.5)
              : rate_hz <= 100 || rate_hz > 12'000 ? 1.0 / 11
                                                   : 1 / (0.01 * rate_hz + 10);
  }
  return std::chrono::duration_cast<Time::duration>(std::chrono::duration<double>(std::min(seconds, kLongestS)));
}

/// It allows for one reply that got lost.
Time::duration LongestSilence(InterfaceKind kind, const SensorRecord& channel) {
  return kLongestSilence + 2 * PollInterval(kind, channel.mode, channel.image.rate_hz);
}

SensorTransfer PollOf(int node, const SensorRecord& channel, int register_count, Time now) {
  return {{node, formats::ModbusFunction::kReadInputRegisters, channel.DataAddress(), register_count},
          channel.base_register,
          false,
          now};
}

/// A read of the first unsure structure that tells which sensor it is; empty when there is none.
std::optional<SensorTransfer> NextQuestion(const Sensor& sensor) {
  const auto channel = std::ranges::find_if(
      sensor.channels, [&](const SensorRecord& each) { return each.base_register >= sensor.first_unsure; });
  const bool is_channel = channel != sensor.channels.end();
  if (!is_channel && (!sensor.identity || sensor.identity_register < sensor.first_unsure)) return std::nullopt;
  SensorTransfer question =
      is_channel ? StructureRead(sensor.address.node, channel->base_register, sizeof(formats::ChannelStructure) / 2)
                 : StructureRead(sensor.address.node, sensor.identity_register, kIdentityRegisters);
  question.recognises = true;
  return question;
}

ChannelRecord RecordOf(const InterfaceEntry& entry, int node, const SensorRecord& channel) {
  const formats::ChannelStructure& image = channel.image;
  ChannelRecord record{.board_serial = entry.serial,
                       .node = node,
                       .base_register = channel.base_register,
                       .rate_hz = image.rate_hz,
                       .min_level = image.min_level,
                       .max_level = image.max_level,
                       .reference = image.reference};
  platform::WriteField(record.name, channel.Name());
  platform::WriteField(record.unit, platform::ReadField(image.unit));
  platform::WriteField(record.group, QString(entry.description + ' ' + QString::number(entry.serial, 16)));
  return record;
}

}  // namespace

QString SensorRecord::Name() const {
  return platform::ReadField(image.name);
}

SensorRecord* Sensor::FirstUsableChannel() {
  const auto channel = std::ranges::find_if(channels, &SensorRecord::IsUsable);
  return channel == channels.end() ? nullptr : &*channel;
}

SensorTable::SensorTable(const InterfaceTable& interfaces, formats::SensorMap& map, EventChannels& events,
                         ChannelExchange& exchange, const SensorLog& log)
    : interfaces_(interfaces), map_(map), events_(events), exchange_(exchange), log_(log) {}

Sensor* SensorTable::Find(SensorAddress address) {
  const auto place = sensors_.find(address);
  return place == sensors_.end() ? nullptr : &place->second;
}

bool SensorTable::MayMove(const Sensor& sensor, int node, Time now) {
  const InterfaceKind kind = interfaces_[sensor.address.interface].kind;
  const auto last_node = [](int first, const Sensor& each) { return first + (each.event_channel_count > 0); };
  const auto is_in_the_way = [&](Sensors::reference item) {
    auto& [address, other] = item;
    if (&other == &sensor || address.node > last_node(node, sensor) || node > last_node(address.node, other))
      return false;
    // One that has itself just moved away gives no data there any more, and one that was unplugged while it was being
    // read has only left its first steps.
    const SensorRecord* const channel = other.FirstUsableChannel();
    if (!channel) return other.identity || other.lost_replies == 0;
    return now - other.last_data < kShortestExchange + 2 * PollInterval(kind, channel->mode, channel->image.rate_hz);
  };
  return node >= 1 && node <= kLastNode && std::ranges::none_of(SensorsOf(sensor.address.interface), is_in_the_way);
}

std::optional<SensorTransfer> SensorTable::Probe(SensorAddress address) {
  Sensor* const sensor = Find(address);
  // It may have no channel to show.
  const bool is_known_controller = sensor && sensor->identity && address.node == kControllerNode &&
                                   interfaces_[address.interface].kind == InterfaceKind::kSpi;
  if (!sensor || (!is_known_controller && !sensor->FirstUsableChannel())) {
    SensorTransfer probe = HeaderRead(address.node, 0);
    probe.is_patient = ever_found_.contains(address);
    return probe;
  }
  if (sensor->lost_replies == 0) return std::nullopt;
  return HeaderRead(address.node, sensor->lost_step);
}

Sensor& SensorTable::BeginWalk(SensorAddress address) {
  Sensor& sensor = sensors_.try_emplace(address, Sensor{address}).first->second;
  ever_found_.insert(address);
  events_.RemoveEventChannel(sensor.EventStream());
  sensor.channels.clear();
  sensor.lost_replies = 0;
  sensor.event_channel_count = 0;
  sensor.next_event_read.reset();
  sensor.event_bytes.clear();
  ShowChannels();
  return sensor;
}

bool SensorTable::AddChannel(Sensor& sensor, int base_register, const formats::ChannelStructure& image, Time now) {
  std::size_t count = 0;
  for (const auto& [address, each] : sensors_) count += each.channels.size();
  if (count >= kMostChannels) return false;
  sensor.channels.push_back({image, base_register});
  sensor.last_data = sensor.last_known = now;
  ShowChannels();
  return true;
}

std::optional<SensorTransfer> SensorTable::NoteData(Sensor& sensor, Time now) const {
  if (now - std::exchange(sensor.last_data, now) > kShortestExchange) sensor.first_unsure = 0;
  if (now - sensor.last_known <= kShortestExchange) {
    sensor.last_known = now;
    return std::nullopt;
  }
  for (const SensorRecord& channel : sensor.channels) channel.ring->Hold(true);
  if (now < sensor.next_question) return std::nullopt;
  sensor.next_question = now + kLongestAnswer;
  // On a busy line it may wait for long, and more of them would only hold each other up.
  const bool is_waiting = std::ranges::any_of(
      interfaces_[sensor.address.interface].requests,
      [&](const SensorTransfer& request) { return request.recognises && request.node == sensor.address.node; });
  return is_waiting ? std::nullopt : NextQuestion(sensor);
}

std::optional<SensorTransfer> SensorTable::Recognise(Sensor& sensor, const SensorTransfer& answer, Time now) {
  const std::optional<SensorTransfer> asked = NextQuestion(sensor);
  // It may be being read anew, or have been silent again.
  if (sensor.channels.empty() || !asked || asked->base_register != answer.base_register) return std::nullopt;
  sensor.next_question = now;
  // Another one may also lack these registers. But a gateway may refuse for a sensor whose reply got lost.
  const bool is_lost = answer.status != formats::ModbusStatus::kGood;
  if (is_lost && ++sensor.lost_answers < kMostLostAnswers) return std::nullopt;
  if (is_lost || !IsAsKnown(sensor, answer)) {
    const SensorAddress address = sensor.address;
    log_.LostSensor(address, sensor.channels.front().Name());
    Drop(sensors_.find(address));
    return Probe(address);
  }
  sensor.lost_answers = 0;
  sensor.last_data = now;  // On a slow line the next samples may be long after the last.
  sensor.first_unsure = answer.base_register + 1;
  if (const std::optional next = NextQuestion(sensor)) {
    sensor.next_question = now + kLongestAnswer;
    return next;
  }
  sensor.first_unsure = 0;
  sensor.last_known = now;
  for (const SensorRecord& channel : sensor.channels) channel.ring->Hold(false);
  return std::nullopt;
}

bool SensorTable::IsAsKnown(const Sensor& sensor, const SensorTransfer& answer) const {
  const int base_register = answer.base_register;
  const auto known = std::ranges::find(sensor.channels, base_register, &SensorRecord::base_register);
  if (known == sensor.channels.end()) {
    const auto structure = platform::FromBytes<formats::IdentityStructure>(answer.Data());
    return sensor.identity && structure.identity.Serial() == sensor.identity->Serial();
  }
  const InterfaceEntry& entry = interfaces_[sensor.address.interface];
  return RecordOf(entry, sensor.address.node, {ChannelIn(answer.Data()), base_register}) ==
         RecordOf(entry, sensor.address.node, *known);
}

void SensorTable::SetIdentity(Sensor& sensor, int base_register, const formats::SensorIdentity& identity) {
  for (const SensorRecord& channel : sensor.channels) {
    log_.SerialNumber(sensor.address, channel.Name(), identity, !sensor.identity);
  }
  sensor.identity = identity;
  sensor.identity_register = base_register;
  formats::IdentityEntry* entry = FindIdentityEntry(sensor.address);
  if (!entry) entry = FindIdentityEntry({});
  if (!entry) return;
  entry->identity = identity;
  entry->interface = sensor.address.interface;
  std::atomic_ref(entry->node) = sensor.address.node;
}

void SensorTable::RefreshChannels(SensorAddress address, QByteArrayView values) {
  Sensor* const sensor = Find(address);
  if (!sensor) return;
  for (const formats::SensorStructure& structure : formats::WalkStructures(values)) {
    const auto channel = std::ranges::find(sensor->channels, structure.offset / 2, &SensorRecord::base_register);
    if (structure.type != formats::kChannelStructure || channel == sensor->channels.end()) continue;
    const float old_rate_hz = channel->image.rate_hz;
    channel->image = platform::FromBytes<formats::ChannelStructure>(structure.In(values));
    if (channel->image.rate_hz != old_rate_hz) channel->ring = std::make_shared<SampleRing>(channel->image.rate_hz);
    channel->next_poll = {};
  }
  ShowChannels();
}

void SensorTable::AppendSamples(const Sensor& sensor, const SensorRecord& channel, std::span<const float> samples,
                                SampleRead::Kind kind, Time time) const {
  if (channel.ring->Append(samples, kind, time))
    log_.Fault(sensor.address, "Переполнен буфер отсчётов: " + channel.Name());
}

void SensorTable::AppendIntegers(const Sensor& sensor, const SensorRecord& channel, QByteArrayView integers,
                                 SampleRead::Kind kind, Time time) const {
  std::array<float, formats::ModbusTransfer::kMostRegisters> samples;
  const std::size_t count = std::min<std::size_t>(integers.size() / 2, samples.size());
  for (std::size_t index = 0; index < count; ++index) {
    samples[index] = platform::FromBytes<std::int16_t>(integers.sliced(2 * index));
  }
  AppendSamples(sensor, channel, std::span(samples).first(count), kind, time);
}

std::optional<SensorTransfer> SensorTable::SchedulePoll(int interface, Time now) {
  const InterfaceEntry& entry = interfaces_[interface];
  Sensor* polled = nullptr;
  SensorRecord* due = nullptr;
  Sensor* with_events = nullptr;
  for (auto& [address, sensor] : SensorsOf(interface)) {
    for (SensorRecord& channel : sensor.channels) {
      if (!channel.IsUsable() || std::max(channel.next_poll, sensor.next_poll) > now) continue;
      if (due && due->next_poll <= channel.next_poll) continue;
      due = &channel;
      polled = &sensor;
    }
    if (sensor.next_event_read.value_or(Time::max()) > now) continue;
    if (!with_events || sensor.next_event_read < with_events->next_event_read) with_events = &sensor;
  }

  if (due) {
    due->next_poll = now + PollInterval(entry.kind, due->mode, due->image.rate_hz);
    SensorTransfer poll = PollOf(polled->address.node, *due,
                                 due->mode == SampleMode::kBlock         ? entry.BlockRegisters()
                                 : due->mode == SampleMode::kSingleValue ? kSingleValueRegisters
                                                                         : kUndeterminedRegisters,
                                 now);
    poll.is_patient = polled->needs_patience || MayBePatient(*polled, now);
    return poll;
  }
  if (!with_events) return std::nullopt;
  with_events->next_event_read = now + kEventReadPause;
  SensorTransfer read =
      PollOf(with_events->EventStream().node, with_events->channels.front(), entry.BlockRegisters(), now);
  read.reads_events = true;
  return read;
}

Time SensorTable::NextPollTime(int interface) {
  Time next = Time::max();
  for (const auto& [address, sensor] : SensorsOf(interface)) {
    next = std::min(next, sensor.next_event_read.value_or(next));
    for (const SensorRecord& channel : sensor.channels) {
      if (channel.IsUsable()) next = std::min(next, std::max(channel.next_poll, sensor.next_poll));
    }
  }
  return next;
}

bool SensorTable::MayBePatient(Sensor& sensor, Time now) {
  Time& next_on_line = next_patience_[sensor.address.interface];
  if (now < std::max({sensor.last_data + kPatiencePeriod, sensor.next_patience, next_on_line})) return false;
  next_on_line = now + kPatiencePeriod;
  const auto sensors = std::ranges::distance(SensorsOf(sensor.address.interface));
  sensor.next_patience = now + std::min<Time::duration>(sensors * kPatiencePeriod, kLongestSilence / 2);
  return true;
}

void SensorTable::DropSilentSensors(Time now) {
  const Time::duration period = now - std::exchange(last_silence_check_, now).value_or(now);
  if (period > kLongestCheckPeriod) {
    for (auto& [address, sensor] : sensors_) sensor.last_data = std::min(sensor.last_data + period, now);
  }
  for (auto place = sensors_.begin(); place != sensors_.end();) {
    Sensor& sensor = place->second;
    const SensorRecord* const channel = sensor.FirstUsableChannel();
    if (channel && now - sensor.last_data > LongestSilence(interfaces_[place->first.interface].kind, *channel)) {
      log_.LostSensor(sensor.address, channel->Name());
      place = Drop(place);
    } else {
      ++place;
    }
  }
}

void SensorTable::DropInterface(int interface) {
  const bool is_board = interfaces_[interface].kind != InterfaceKind::kGateway;
  for (auto [place, end] = SensorsOf(interface); place != end; place = Drop(place)) {
    if (!is_board) continue;
    for (const SensorRecord& channel : place->second.channels) log_.LostLine(place->first, channel.Name());
  }
}

SensorTable::Sensors::iterator SensorTable::Drop(Sensors::iterator place) {
  events_.RemoveEventChannel(place->second.EventStream());
  if (formats::IdentityEntry* const entry = FindIdentityEntry(place->first)) *entry = {};
  place = sensors_.erase(place);
  ShowChannels();
  return place;
}

formats::IdentityEntry* SensorTable::FindIdentityEntry(SensorAddress address) const {
  const auto entry = std::ranges::find(map_.identities, address, [](const formats::IdentityEntry& each) {
    return SensorAddress{each.interface, each.node};
  });
  return entry == map_.identities.end() ? nullptr : &*entry;
}

void SensorTable::ShowChannels() {
  std::vector<LiveChannel> live;
  for (auto& [address, sensor] : sensors_) {
    const InterfaceEntry& entry = interfaces_[address.interface];
    for (const SensorRecord& channel : sensor.channels) {
      if (channel.IsUsable()) {
        live.push_back(
            {RecordOf(entry, address.node, channel), address, entry.kind != InterfaceKind::kSpi, channel.ring});
      } else if (!std::exchange(sensor.has_reported_rate, true)) {
        log_.Fault(address, "Недопустимая частота дискретизации: " + channel.Name());
      }
    }
  }
  exchange_.SetLive(std::move(live));
}

}  // namespace qelora::mbbridge
