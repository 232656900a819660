#include "registration/autolog/conversion/data_file.h"

#include <algorithm>

#include "platform/bytes.h"
#include "platform/text.h"
#include "qxadc/device_type.h"

namespace qelora::autolog {
namespace {

using platform::FromBytes;

constexpr int kVersionBytes = 2;

struct BlockHead {
  std::int32_t length;  // with this head
  char name[16];
};

constexpr int kParamBlockBytes = 81;
struct ParamBlock {
  BlockHead head;
  std::uint8_t unused[20];
  std::uint16_t decibel_flag;
  std::uint16_t mode;
};
static_assert(offsetof(ParamBlock, mode) == 42);
constexpr int kParametersMode = 1;

constexpr int kChannelBlockBytes = 42;
struct ChannelBlock {
  BlockHead head;
  std::uint16_t count;
  std::uint16_t kinds[10];
};
static_assert(offsetof(ChannelBlock, kinds) == 22);
constexpr int kRmsKind = 1;

std::optional<CardFileHeader> ReadHeaderAt(QIODevice& file, qint64 offset) {
  const QByteArray bytes = file.seek(offset) ? file.read(sizeof(CardFileHeader)) : QByteArray();
  return bytes.size() == sizeof(CardFileHeader) ? std::optional(FromBytes<CardFileHeader>(bytes)) : std::nullopt;
}

/// The bytes of the next block if it is of this kind. A block of another name is passed over; what has an impossible
/// length is no block at all.
QByteArray ReadBlock(QIODevice& file, const QString& kind, int most_bytes) {
  const auto head = FromBytes<BlockHead>(file.peek(sizeof(BlockHead)));
  if (head.length < int{sizeof head} || head.length > most_bytes) return {};
  const QByteArray bytes = file.read(head.length);
  const QString name = platform::ReadField(head.name);
  return !name.isEmpty() && kind.contains(name) ? bytes : QByteArray();
}

}  // namespace

int CardFileHeader::GainExponent(int channel) const {
  const auto offset = offsetof(CardFileHeader, gain_exponents) + channel * sizeof(std::uint16_t);
  return FromBytes<std::uint16_t>(platform::BytesOf(*this).sliced(offset));
}

float CardFileHeader::VoltsPerStep(int channel) const {
  const auto offset = offsetof(CardFileHeader, volts_per_step) + channel * sizeof(float);
  return FromBytes<float>(platform::BytesOf(*this).sliced(offset));
}

std::optional<CardFileHeader> ReadHeaderByVersion(QIODevice& file) {
  constexpr int kLastVersion = 4;
  file.seek(0);
  return ReadHeaderAt(file, FromBytes<std::uint16_t>(file.read(kVersionBytes)) <= kLastVersion ? kVersionBytes : 0);
}

std::optional<CardFileHeader> ReadHeaderBySignature(QIODevice& file) {
  constexpr qint64 kSignatureOffset = 224;
  constexpr std::uint16_t kSignature[] = {0x0000, 0x1234, 0x5678, 0x9ABC, 0xDEF0};
  const bool is_signed =
      file.seek(kSignatureOffset) && file.read(sizeof kSignature) == platform::BytesOf(kSignature).toByteArray();
  return ReadHeaderAt(file, is_signed ? kVersionBytes : 0);
}

std::optional<ParameterBlocks> ReadParameterBlocks(QIODevice& file) {
  constexpr int kSensorBytes = sizeof(qxadc::SensorRecord);
  const auto sensor =
      FromBytes<qxadc::SensorRecord>(ReadBlock(file, "CALIBR", kSensorBytes).leftJustified(kSensorBytes, 0));
  const auto param = FromBytes<ParamBlock>(ReadBlock(file, "PARAM", kParamBlockBytes));
  if (param.mode != kParametersMode) return std::nullopt;
  const auto channel = FromBytes<ChannelBlock>(ReadBlock(file, "CHREC", kChannelBlockBytes));

  ParameterBlocks blocks{
      platform::ReadField(sensor.name), platform::ReadField(sensor.unit), sensor.reference, param.decibel_flag, {}};
  const int count = std::clamp<int>(channel.count, 1, std::size(channel.kinds));
  for (int index = 0; index < count; ++index) blocks.is_rms.push_back(channel.kinds[index] == kRmsKind);
  return blocks;
}

std::optional<qxadc::SensorRecord> ReadEmbeddedSensor(QIODevice& file) {
  const QByteArray bytes = file.read(sizeof(qxadc::SensorRecord));
  const auto record = FromBytes<qxadc::SensorRecord>(bytes);
  const bool is_record = bytes.size() == sizeof record && record.size == sizeof record &&
                         QString("SENSOR").contains(platform::ReadField(record.tag));
  file.skip(sizeof(qxadc::ConfigBlock));
  return is_record ? std::optional(record) : std::nullopt;
}

void SkipChannelRecord(QIODevice& file) {
  struct ChannelRecord {
    std::uint8_t before[8];
    char name[16];
    std::uint8_t after[4];
  };
  const auto record = FromBytes<ChannelRecord>(file.peek(sizeof(ChannelRecord)));
  const QString name = platform::ReadField(record.name);
  if (name.size() < std::ssize(record.name) && name.contains("CHREC")) file.skip(sizeof record);
}

bool HasWideSamples(int type) {
  return type == qxadc::kTypePavla || type == qxadc::kTypeQuenta || type == qxadc::kTypeMossa;
}

bool HasAmplification(int type) {
  return type != qxadc::kTypeOltra && !HasWideSamples(type);
}

}  // namespace qelora::autolog
