#include "simulator/sensors/smart_sensor.h"

#include <QtEndian>
#include <algorithm>
#include <cmath>

#include "formats/crc16.h"
#include "platform/bytes.h"

namespace qelora::simulator {
namespace {

using formats::ModbusFunction;

/// Node, function, start register and count.
constexpr int kRequestHeadBytes = 6;
constexpr int kIntegerSamplesReply = 20;
constexpr int kEventReplyHeaderBytes = 8;
constexpr int kMostSerialReplyBytes = 250;
constexpr int kMostSpiReplyBytes = 2000;

/// From the order of the wire to that of an area, and back.
QByteArray SwapRegisterBytes(QByteArrayView bytes) {
  QByteArray swapped(bytes.size() / 2 * 2, '\0');
  qbswap<2>(bytes.data(), bytes.size() / 2, swapped.data());
  return swapped;
}

QByteArray WithRtuCrc(QByteArray frame) {
  return frame.append(platform::BytesOf(formats::Crc16Modbus(frame)));
}

template <typename Value>
void StoreAt(QByteArray& area, qsizetype offset, const Value& value) {
  area.replace(offset, sizeof value, platform::BytesOf(value));
}

}  // namespace

SmartSensor::SmartSensor(const SmartSensorSpec& spec, const platform::Clock& clock)
    : clock_(clock),
      plugged_(clock.Now()),
      clock_at_plugging_s_(std::chrono::duration<double>(clock.WallNow().time_since_epoch()).count() +
                           spec.clock_offset_s),
      areas_(BuildSensorAreas(spec)),
      structures_(formats::WalkStructures(areas_.values)),
      staged_(areas_.values),
      sources_(spec.channels.begin(), spec.channels.end()),
      event_channels_(spec.event_channels),
      event_rate_hz_(spec.event_rate_hz) {}

QByteArray SmartSensor::Answer(QByteArrayView request, formats::RtuCarrier carrier) {
  if (request.size() < kRequestHeadBytes + 2 || formats::Crc16Modbus(request) != 0) return {};
  const int node = static_cast<std::uint8_t>(request[0]);
  const auto function = static_cast<ModbusFunction>(request[1]);
  const bool is_spi = carrier == formats::RtuCarrier::kSpi;
  const int offset = 2 * qFromBigEndian<std::uint16_t>(request.data() + 2);
  const int size = std::min(2 * qFromBigEndian<std::uint16_t>(request.data() + 4),
                            is_spi ? kMostSpiReplyBytes : kMostSerialReplyBytes);

  QByteArray reply = request.first(2).toByteArray();
  QByteArray data;
  if (node == Node() + 1 && event_channels_ > 0 && function == ModbusFunction::kReadInputRegisters) {
    data = ReadEvents(size);
  } else if (node != Node()) {
    return {};
  } else if (function == ModbusFunction::kWriteRegisters && request.size() > kRequestHeadBytes + 2) {
    Write(offset, SwapRegisterBytes(request.chopped(2).sliced(kRequestHeadBytes + 1)));
    return WithRtuCrc(request.first(kRequestHeadBytes).toByteArray());
  } else if (function == ModbusFunction::kReadHoldingRegisters) {
    data = LiveValues().mid(offset, size);
  } else if (function == ModbusFunction::kReadDescriptions) {
    data = areas_.descriptions.mid(offset, size);
  } else if (SampleSource* source = SourceAt(offset); source && function == ModbusFunction::kReadInputRegisters) {
    data = source->Read(Now(), size);
    if (source->HasIntegers()) reply[1] = kIntegerSamplesReply;
  }
  if (is_spi) reply += static_cast<char>(data.size() >> 8);
  return WithRtuCrc(reply + static_cast<char>(data.size()) + SwapRegisterBytes(data));
}

SensorTime SmartSensor::Now() const {
  const double running_s = std::chrono::duration<double>(clock_.Now() - plugged_).count();
  return {running_s, clock_at_plugging_s_ + running_s};
}

const formats::SensorStructure& SmartSensor::StructureOf(int type) const {
  return *std::ranges::find(structures_, type, &formats::SensorStructure::type);
}

int SmartSensor::Node() const {
  return platform::FromBytes<formats::IdentityStructure>(StructureOf(formats::kIdentityStructure).In(areas_.values))
      .node;
}

QByteArray SmartSensor::LiveValues() const {
  const SensorTime now = Now();
  QByteArray values = areas_.values;
  for (std::size_t index = 0; index < sources_.size(); ++index) {
    StoreAt(values, structures_[index].offset + offsetof(formats::ChannelStructure, value),
            sources_[index].ValueAt(now));
  }
  StoreAt(values, StructureOf(formats::kClockStructure).offset + offsetof(formats::ClockStructure, time_s),
          static_cast<std::uint32_t>(std::llround(std::floor(now.clock_s))));
  return values;
}

SampleSource* SmartSensor::SourceAt(int byte_offset) {
  for (std::size_t index = 0; index < sources_.size(); ++index) {
    if (byte_offset - structures_[index].offset == offsetof(formats::ChannelStructure, value)) return &sources_[index];
  }
  return nullptr;
}

QByteArray SmartSensor::ReadEvents(int most_bytes) {
  const SensorTime now = Now();
  if (!events_start_s_) {
    events_start_s_ = now.running_s;
    event_bytes_.fill('\xA5', 1);  // A master joins the stream in the middle of a frame.
  }
  const int room = std::max(0, most_bytes - kEventReplyHeaderBytes);
  while (event_bytes_.size() < room && events_made_ < (now.running_s - *events_start_s_) * event_rate_hz_) {
    double second = 0;
    const double fraction = std::modf(clock_at_plugging_s_ + *events_start_s_ + events_made_ / event_rate_hz_, &second);
    std::vector<std::uint32_t> words(2 + event_channels_, static_cast<std::uint32_t>(events_made_++));
    words[0] = static_cast<std::uint32_t>(std::llround(second));
    words[1] = static_cast<std::uint32_t>(std::lround(std::floor(fraction * 1e6)));
    event_bytes_.append(platform::BytesOf(words))
        .append(platform::BytesOf(formats::TableCrc16(platform::BytesOf(words))));
  }
  const QByteArray taken = event_bytes_.left(std::min<int>(room, event_bytes_.size()) / 2 * 2);
  event_bytes_.remove(0, taken.size());
  return (QByteArray(kEventReplyHeaderBytes, '\0') + taken).left(most_bytes);
}

void SmartSensor::Write(int byte_offset, QByteArrayView bytes) {
  const auto structure = std::ranges::find_if(structures_, [&](const formats::SensorStructure& candidate) {
    return byte_offset >= candidate.offset && byte_offset + bytes.size() <= candidate.offset + candidate.size;
  });
  if (structure == structures_.end()) return;
  if (structure->type == formats::kClockStructure && bytes.size() == structure->size) {
    clock_at_plugging_s_ = platform::FromBytes<formats::ClockStructure>(bytes).time_s - Now().running_s;
    return;
  }

  const int place = byte_offset - structure->offset;
  constexpr int kStatusPlace = offsetof(formats::StructureHeader, status);
  if (place < kStatusPlace) return;
  if (place == kStatusPlace &&
      platform::FromBytes<formats::StructureStatus>(bytes) == formats::StructureStatus::kWriting) {
    staged_ = areas_.values;
  }
  staged_.replace(byte_offset, bytes.size(), bytes);
  if (place == kStatusPlace) Commit(*structure);
}

void SmartSensor::Commit(const formats::SensorStructure& structure) {
  const QByteArrayView staged = structure.In(staged_);
  const auto header = platform::FromBytes<formats::StructureHeader>(staged);
  const auto own =
      platform::FromBytes<formats::IdentityStructure>(StructureOf(formats::kIdentityStructure).In(areas_.values));
  if (header.status != formats::StructureStatus::kCommit) return;
  if (header.crc != formats::CommitCrc(own.identity.Serial(), staged)) return;

  const QByteArrayView body = staged.sliced(sizeof header);
  areas_.values.replace(structure.offset + sizeof header, body.size(), body);
  if (SampleSource* source = SourceAt(structure.offset + offsetof(formats::ChannelStructure, value))) {
    source->SetRate(platform::FromBytes<formats::ChannelStructure>(staged).rate_hz);
  }
}

}  // namespace qelora::simulator
