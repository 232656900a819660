#include "gateways/mbbridge/reply_processor.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "formats/crc16.h"
#include "platform/bytes.h"

namespace qelora::mbbridge {
namespace {

using formats::ModbusFunction;
using formats::StructureHeader;

constexpr int kRegisterSpace = 0x10000;
constexpr int kMostRepetitions = 10;
constexpr std::int64_t kMostClockErrorS = 10;

struct StreamFrame {
  std::uint8_t node : 6;
  std::uint8_t : 1;
  std::uint8_t is_valid : 1;
  std::uint8_t content : 2;
  std::uint8_t is_narrow : 1;  ///< It holds 16-bit samples or a time mark in place of 32-bit values.
  std::uint8_t : 5;
  std::uint16_t length;
  std::array<float, 2> data;
};
static_assert(sizeof(StreamFrame) == kStreamFrameBytes);
constexpr int kTimeMarkContent = 1;

bool IsProbe(const SensorTransfer& transfer) {
  return IsHeaderRead(transfer) && transfer.base_register == 0;
}

/// Empty when that would not move on, or would leave the registers.
std::optional<SensorTransfer> NextHeader(const SensorTransfer& reply, StructureHeader header) {
  const int step = (header.size == 0 || header.type == 0 ? sizeof header : header.size) / 2;
  SensorTransfer next = HeaderRead(reply.node, reply.base_register + step);
  if (step == 0 || next.start_register + next.register_count > kRegisterSpace) return std::nullopt;
  return next;
}

SensorRecord* FindPolled(Sensor& sensor, int start_register) {
  const auto channel = std::ranges::find(sensor.channels, start_register, &SensorRecord::DataAddress);
  return channel == sensor.channels.end() ? nullptr : &*channel;
}

}  // namespace

ReplyProcessor::ReplyProcessor(InterfaceTable& interfaces, SensorTable& sensors, EventChannels& events,
                               const SensorLog& log, const platform::Clock& clock)
    : interfaces_(interfaces), sensors_(sensors), events_(events), log_(log), clock_(clock) {}

std::optional<SensorTransfer> ReplyProcessor::ProcessSensorReply(int interface, const SensorTransfer& reply) {
  const SensorAddress address{interface, reply.node};
  const bool is_poll = reply.function == ModbusFunction::kReadInputRegisters;
  if (reply.recognises) {
    NoteTakenSamples(interface, reply);
    Sensor* const asked = sensors_.Find(address);
    return asked ? sensors_.Recognise(*asked, reply, clock_.Now()) : std::nullopt;
  }
  if (reply.status != formats::ModbusStatus::kGood) {
    // A refused poll has taken no samples. But a gateway may also refuse for a sensor whose reply got lost, and that
    // must not end a walk.
    Sensor* const sensor = is_poll && reply.IsException() ? nullptr : sensors_.Find(address);
    const std::optional<SensorTransfer> next = sensor ? TakeLoss(*sensor, reply) : std::nullopt;
    NoteTakenSamples(interface, reply);
    return next;
  }
  NoteTakenSamples(interface, reply);
  if (Sensor* const below = sensors_.Find({interface, reply.node - 1}); below && below->event_channel_count > 0) {
    if (is_poll) TakeEvents(*below, reply.Data());
    return std::nullopt;
  }
  const bool is_walk = reply.function == ModbusFunction::kReadHoldingRegisters &&
                       reply.Data().size() >= qsizetype{sizeof(StructureHeader)};
  if (is_walk && IsProbe(reply)) {
    Sensor& found = sensors_.BeginWalk(address);
    found.needs_patience = reply.is_patient;
    return TakeHeader(found, reply);
  }

  Sensor* const sensor = sensors_.Find(address);
  if (sensor && is_poll) return TakeSamples(*sensor, reply);
  if (!sensor || !is_walk) return std::nullopt;
  sensor->lost_replies = 0;
  return IsHeaderRead(reply) ? TakeHeader(*sensor, reply) : TakeStructure(*sensor, reply);
}

void ReplyProcessor::NoteTakenSamples(int interface, const SensorTransfer& transfer) {
  for (const auto& [node, start_register, bytes, asked] : transfer.taken) {
    if (start_register == 0) {
      sensors_.NoteAnswer({interface, node});
      interfaces_[interface].nodes_to_probe.push_front(node);
      continue;
    }
    Sensor* const sensor = sensors_.Find({interface, node});
    const SensorRecord* const channel = sensor ? FindPolled(*sensor, start_register) : nullptr;
    if (!channel) continue;
    const bool are_floats = channel->format == formats::ModbusSamples::kFloats;
    channel->ring->NoteTakenSamples(
        are_floats ? bytes / int{sizeof(float)} : std::max(0, bytes - kBlockHeaderBytes) / 2, asked);
  }
}

/// A step of the walk is repeated at once, so that regular disturbances cannot keep hitting it. But not for ever: a
/// sensor may be silent about registers that it lacks, or refuse them.
std::optional<SensorTransfer> ReplyProcessor::TakeLoss(Sensor& sensor, const SensorTransfer& lost) {
  if (lost.function == ModbusFunction::kReadInputRegisters) {
    // Until it answers again none of its present values is known.
    for (SensorRecord& channel : sensor.channels) {
      const bool has_memory = channel.mode != SampleMode::kSingleValue;
      const bool may_have_lost = lost.is_sent && channel.DataAddress() == lost.start_register;
      if (may_have_lost) channel.unsure.clear();
      if (may_have_lost || !has_memory) channel.ring->NoteLostReply(lost.asked);
    }
    sensor.needs_patience = false;
    const bool may_still_come = lost.status == formats::ModbusStatus::kNoReply &&
                                interfaces_[sensor.address.interface].kind != InterfaceKind::kSpi;
    // Else checks pile up before a sensor that is held up.
    if (may_still_come && (sensor.channels.size() > 1 || !lost.is_sent)) sensor.next_poll = lost.asked + kLatestReply;
  }
  if (lost.function != ModbusFunction::kReadHoldingRegisters || IsProbe(lost)) return std::nullopt;
  sensor.lost_step = lost.base_register;
  if (++sensor.lost_replies > kMostRepetitions) return std::nullopt;
  return StructureRead(lost.node, lost.base_register, lost.register_count);
}

std::optional<SensorTransfer> ReplyProcessor::TakeHeader(Sensor& sensor, const SensorTransfer& reply) {
  const auto header = platform::FromBytes<StructureHeader>(reply.Data());
  switch (header.type) {
    case formats::kChannelStructure:
      if (!std::exchange(sensor.is_announced, true)) log_.NewSensor(sensor.address);
      return StructureRead(reply.node, reply.base_register, sizeof(formats::ChannelStructure) / 2);
    case formats::kIdentityStructure:
      BeginEvents(sensor);
      return StructureRead(reply.node, reply.base_register, kIdentityRegisters);
    case formats::kClockStructure:
      if (reply.node != kControllerNode) break;
      return StructureRead(reply.node, reply.base_register, sizeof(formats::ClockStructure) / 2);
    case formats::kEventChannelStructure:
      if (!sensor.channels.empty()) ++sensor.event_channel_count;
      break;
  }
  return NextHeader(reply, header);
}

std::optional<SensorTransfer> ReplyProcessor::TakeStructure(Sensor& sensor, const SensorTransfer& reply) {
  const QByteArrayView data = reply.Data();
  const auto header = platform::FromBytes<StructureHeader>(data);
  switch (header.type) {
    case formats::kChannelStructure: {
      if (!sensors_.AddChannel(sensor, reply.base_register, ChannelIn(data), clock_.Now())) return std::nullopt;
      break;
    }
    case formats::kIdentityStructure:
      if (data.size() < 2 * kIdentityRegisters) return std::nullopt;
      sensors_.SetIdentity(sensor, reply.base_register, platform::FromBytes<formats::IdentityStructure>(data).identity);
      if (reply.node != kControllerNode) return std::nullopt;
      break;
    case formats::kClockStructure:
      if (reply.node == kControllerNode) return CorrectClock(reply);
      break;
  }
  return NextHeader(reply, header);
}

std::optional<SensorTransfer> ReplyProcessor::CorrectClock(const SensorTransfer& reply) const {
  auto structure = platform::FromBytes<formats::ClockStructure>(reply.Data());
  const std::int64_t now_s = std::chrono::system_clock::to_time_t(clock_.WallNow());
  if (reply.Data().size() != sizeof structure || std::abs(now_s - structure.time_s) <= kMostClockErrorS)
    return std::nullopt;
  structure.time_s = static_cast<std::uint32_t>(now_s);
  return SensorTransfer{formats::WriteRegistersRequest(reply.node, reply.base_register, platform::BytesOf(structure)),
                        reply.base_register};
}

void ReplyProcessor::BeginEvents(Sensor& sensor) {
  if (sensor.event_channel_count == 0 || sensor.next_event_read) return;
  const bool has_entry = events_.AddEventChannel(sensor.EventStream(), sensor.event_channel_count);
  if (has_entry) sensor.next_event_read = clock_.Now();
  NoteEventsDropped(sensor, !has_entry);
}

std::optional<SensorTransfer> ReplyProcessor::TakeSamples(Sensor& sensor, const SensorTransfer& reply) {
  SensorRecord* const channel = FindPolled(sensor, reply.start_register);
  if (!channel) return std::nullopt;
  const std::optional<SensorTransfer> question = sensors_.NoteData(sensor, clock_.Now());
  sensor.needs_patience = reply.is_patient;
  sensor.next_patience = {};
  const QByteArrayView data = reply.Data();
  using enum SampleRead::Kind;
  const SampleRead::Kind kind = data.size() < 2 * reply.register_count ? kRest : kPart;

  channel->format = reply.sample_format;
  if (reply.sample_format == formats::ModbusSamples::kIntegers) {
    channel->mode = SampleMode::kBlock;
    if (data.size() < kBlockHeaderBytes) return question;
    const auto mark = platform::FromBytes<std::uint32_t>(data);
    channel->ring->Mark(mark, true);
    // A block ends where the next mark belongs, whatever waits behind it.
    sensors_.AppendIntegers(sensor, *channel, data.sliced(kBlockHeaderBytes), mark == 0 ? kind : kPart, reply.asked);
    return question;
  }
  std::array<float, formats::ModbusTransfer::kMostRegisters / 2> samples;
  const std::size_t count = data.size() / sizeof(float);
  std::memcpy(samples.data(), data.data(), count * sizeof(float));
  if (channel->mode == SampleMode::kUndetermined) {
    const bool is_followed_by_rate = count >= 2 && samples[1] == channel->image.rate_hz;
    if (is_followed_by_rate && channel->unsure.empty()) {
      // A sample may equal the rate too, so a second look decides, at once. Later ones do not count.
      channel->unsure.assign(samples.begin(), samples.begin() + count);
      channel->next_poll = {};
      return question;
    }
    channel->mode = is_followed_by_rate ? SampleMode::kSingleValue : SampleMode::kBlock;
    if (!is_followed_by_rate && !channel->unsure.empty()) {
      sensors_.AppendSamples(sensor, *channel, channel->unsure, kPart, reply.asked);
    }
  }
  const bool is_value = count > 0 && channel->mode == SampleMode::kSingleValue;
  sensors_.AppendSamples(sensor, *channel, std::span(samples).first(is_value ? 1 : count), is_value ? kValue : kind,
                         reply.asked);
  return question;
}

void ReplyProcessor::TakeEvents(Sensor& sensor, QByteArrayView data) {
  if (!sensor.next_event_read || data.size() <= kBlockHeaderBytes) return;
  sensor.next_event_read = clock_.Now();  // More may wait.
  const int frame_bytes = formats::EventFrameBytes(sensor.event_channel_count);
  QByteArrayView rest = sensor.event_bytes.append(data.sliced(kBlockHeaderBytes));
  while (rest.size() >= frame_bytes) {
    const QByteArrayView frame = rest.first(frame_bytes);
    const bool is_frame = formats::TableCrc16(frame.chopped(2)) == platform::FromBytes<std::uint16_t>(frame.last(2));
    if (is_frame) NoteEventsDropped(sensor, !events_.StoreEventFrame(sensor.EventStream(), frame));
    rest = rest.sliced(is_frame ? frame_bytes : 1);
  }
  sensor.event_bytes.remove(0, sensor.event_bytes.size() - rest.size());
}

void ReplyProcessor::NoteEventsDropped(Sensor& sensor, bool dropped) const {
  if (dropped && !sensor.is_dropping_events) log_.Fault(sensor.address, "Нет места для событий датчика");
  sensor.is_dropping_events = dropped;
}

QByteArrayView ReplyProcessor::ProcessStream(int interface, QByteArrayView bytes) {
  const Time now = clock_.Now();
  for (; bytes.size() >= kStreamFrameBytes; bytes = bytes.sliced(kStreamFrameBytes)) {
    const auto frame = platform::FromBytes<StreamFrame>(bytes);
    Sensor* const sensor = frame.is_valid ? sensors_.Find({interface, frame.node}) : nullptr;
    if (!sensor || sensor->channels.empty()) continue;
    if (const auto question = sensors_.NoteData(*sensor, now)) interfaces_[interface].EnqueueRequest(*question);
    const SensorRecord& channel = sensor->channels.front();
    if (!channel.IsUsable()) continue;

    const QByteArrayView data = platform::BytesOf(frame.data);
    const std::size_t length = std::min<std::size_t>(frame.length, data.size());
    if (!frame.is_narrow) {
      sensors_.AppendSamples(*sensor, channel, std::span(frame.data).first(length / sizeof(float)),
                             SampleRead::Kind::kStream, now);
    } else if (frame.content == kTimeMarkContent) {
      channel.ring->Mark(platform::FromBytes<std::uint32_t>(data), false);
    } else {
      sensors_.AppendIntegers(*sensor, channel, data.first(length), SampleRead::Kind::kStream, now);
    }
  }
  return bytes;
}

}  // namespace qelora::mbbridge
