#include "net/common/messages.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/bytes.h"

namespace qelora::net {
namespace {

using platform::BytesOf;
using platform::FromBytes;

constexpr std::int32_t kStatusEndMark = 0x12345678;
constexpr auto kDetectorMark = static_cast<MessageType>(0x87654321);
constexpr int kSpareSamples = 5;
constexpr int kHighestStatus = 99;
constexpr qsizetype kLongestAnnouncedText = 199;
/// As much as a server holds of a group's name.
constexpr qsizetype kLongestText = 199;
/// The end of the year 9999.
constexpr std::int64_t kLatestSecond = 253'402'300'799;
/// Ten times that of the fastest module. Programs make a second of samples at once, at whatever rate a channel has.
constexpr float kHighestRateHz = 1e7f;

struct DescriptionHead {
  NetMsgHeader head;
  std::int32_t count;
  TimeStamp time;
};
static_assert(sizeof(DescriptionHead) == 28 && offsetof(DescriptionHead, time) == 12);

struct ChannelRecord {
  char name[200];
  char unit[40];
  float rate_hz;
  float sensitivity;
  float max_level;
  float min_level;
  float reference;
};
static_assert(sizeof(ChannelRecord) == 260 && offsetof(ChannelRecord, rate_hz) == 240);
static_assert(sizeof(DescriptionHead) + kMostChannels * sizeof(ChannelRecord) == kLongestChannelTable);

struct StatusHead {
  NetMsgHeader head;
  std::int32_t count;
};

struct StatusItem {
  ChannelStatus channel;
  char reserved[64];
};
static_assert(sizeof(StatusHead) == 12 && sizeof(StatusItem) == 72);

#pragma pack(push, 4)
struct SamplesHead {
  NetMsgHeader head;
  std::int32_t channel;
  double end_time_s;
  TimeStamp server_start;
  std::int32_t count;
};
#pragma pack(pop)
static_assert(sizeof(SamplesHead) == 40 && offsetof(SamplesHead, server_start) == 20);
static_assert(sizeof(SamplesHead) + kMostSamples * sizeof(float) == kLongestMessage);

struct DetectorHead {
  NetMsgHeader head;
  float rate_hz;
  std::int32_t channels;
};
static_assert(sizeof(DetectorHead) == 16);

QByteArray Utf8Within(const QString& text, qsizetype most_bytes) {
  const QByteArray bytes = text.toUtf8();
  qsizetype size = std::min(bytes.size(), most_bytes);
  const auto continues_a_character = [&] { return (bytes[size] & 0xC0) == 0x80; };
  while (size < bytes.size() && continues_a_character()) --size;
  return bytes.first(size);
}

/// Into a field that is zeroed.
void WriteUtf8(std::span<char> field, const QString& text) {
  std::ranges::copy(Utf8Within(text, std::ssize(field) - 1), field.begin());
}

QByteArrayView UpToNul(std::span<const char> field) {
  return {field.data(), std::ranges::find(field, '\0') - field.begin()};
}

/// Takes the next text off the area, and as much of it as a sender may mean. One that does not end within the area
/// counts as empty.
QString TakeText(QByteArrayView& area) {
  const QByteArrayView text = UpToNul(area);
  const bool is_whole = text.size() < area.size();
  area = area.sliced(text.size() + is_whole);
  return is_whole ? QString::fromUtf8(text).left(kLongestText) : QString();
}

QByteArray WithLength(QByteArray message) {
  const auto length = static_cast<std::int32_t>(message.size());
  std::memcpy(message.data(), &length, sizeof length);
  return message;
}

/// Whether the message holds its head, and after it `count` items, which may be at most `most`.
template <typename Item, typename Head>
bool HoldsItems(QByteArrayView message, const Head& head, int most) {
  return head.count >= 0 && head.count <= most &&
         std::cmp_greater_equal(message.size(), sizeof head + head.count * sizeof(Item));
}

bool IsTime(const TimeStamp& time) {
  return time.seconds >= 0 && time.seconds <= kLatestSecond && time.milliseconds < 1000;
}

bool IsRate(float rate_hz) {
  return rate_hz >= 0 && rate_hz <= kHighestRateHz;
}

float RateOrZero(float rate_hz) {
  return IsRate(rate_hz) ? rate_hz : 0;
}

float FiniteOrZero(float value) {
  return std::isfinite(value) ? value : 0;
}

}  // namespace

TimeStamp TimeStamp::FromSeconds(double seconds) {
  // A double near the present holds a whole millisecond only to 0.1 microseconds.
  const auto milliseconds = static_cast<std::int64_t>(seconds * 1000 + 0.001);
  return {.seconds = milliseconds / 1000, .milliseconds = static_cast<std::uint16_t>(milliseconds % 1000)};
}

QByteArray EncodeDescription(const Description& description) {
  const DescriptionHead head{{0, NETMSG_CHANNELS_RAW}, static_cast<int>(description.channels.size()), description.time};
  QByteArray message = BytesOf(head).toByteArray();
  QByteArray texts = description.sender.toUtf8() + '\0';
  for (const ChannelDescription& channel : description.channels) {
    // One channel with a number that is none must not make receivers refuse them all.
    ChannelRecord record{.name = {},
                         .unit = {},
                         .rate_hz = RateOrZero(channel.rate_hz),
                         .sensitivity = FiniteOrZero(channel.sensitivity),
                         .max_level = FiniteOrZero(channel.max_level),
                         .min_level = FiniteOrZero(channel.min_level),
                         .reference = FiniteOrZero(channel.reference)};
    WriteUtf8(record.name, channel.name);
    WriteUtf8(record.unit, channel.unit);
    message.append(BytesOf(record));
    texts += channel.group.toUtf8() + '\0';
  }
  return WithLength(message + texts);
}

QByteArray EncodeStatus(std::span<const ChannelStatus> channels) {
  QByteArray message = BytesOf(StatusHead{{0, NETMSG_STATUS_RAW}, static_cast<int>(channels.size())}).toByteArray();
  for (const ChannelStatus& channel : channels) message.append(BytesOf(StatusItem{channel, {}}));
  return WithLength(message.append(BytesOf(kStatusEndMark)));
}

void EncodeSamples(const SampleBlock& block, QByteArray& message) {
  const int count = static_cast<int>(block.samples.size());
  const int length =
      static_cast<int>(sizeof(SamplesHead) + sizeof(float) * std::min(count + kSpareSamples, kMostSamples));
  const SamplesHead head{{length, NETMSG_DATA_RAW}, block.channel, block.end_time_s, block.server_start, count};
  message.resize(0);
  message.reserve(length);
  message.append(BytesOf(head)).append(BytesOf(block.samples));
  message.append(length - message.size(), '\0');
}

QByteArray EncodeAnnouncement(const SenderAnnouncement& announcement) {
  const DetectorHead head{{0, kDetectorMark}, RateOrZero(announcement.rate_hz), announcement.channels};
  QByteArray message = BytesOf(head).toByteArray();
  if (!announcement.description.isEmpty())
    message += Utf8Within(announcement.description, kLongestAnnouncedText) + '\0';
  return WithLength(message);
}

QByteArray DetectorRequest() {
  return EncodeAnnouncement({});
}

std::optional<Description> DecodeDescription(QByteArrayView message) {
  const auto head = FromBytes<DescriptionHead>(message);
  if (!HoldsItems<ChannelRecord>(message, head, kMostChannels) || !IsTime(head.time)) return std::nullopt;
  const QByteArrayView records = message.sliced(sizeof head, head.count * sizeof(ChannelRecord));
  QByteArrayView texts = message.sliced(sizeof head + records.size());
  Description description{head.time, TakeText(texts), {}};
  for (const ChannelRecord& record : platform::VectorFromBytes<ChannelRecord>(records)) {
    // Such a description is refused whole: one that is wrong in part is trusted in nothing.
    if (!IsRate(record.rate_hz) || !std::isfinite(record.sensitivity) || !std::isfinite(record.max_level) ||
        !std::isfinite(record.min_level) || !std::isfinite(record.reference)) {
      return std::nullopt;
    }
    description.channels.push_back({QString::fromUtf8(UpToNul(record.name)), QString::fromUtf8(UpToNul(record.unit)),
                                    TakeText(texts), record.rate_hz, record.sensitivity, record.max_level,
                                    record.min_level, record.reference});
  }
  return description;
}

std::optional<std::vector<ChannelStatus>> DecodeStatus(QByteArrayView message) {
  const auto head = FromBytes<StatusHead>(message);
  if (!HoldsItems<StatusItem>(message, head, kMostChannels)) return std::nullopt;
  std::vector<ChannelStatus> channels;
  for (int index = 0; index < head.count; ++index) {
    const auto channel = FromBytes<ChannelStatus>(message.sliced(sizeof head + index * sizeof(StatusItem)));
    if (channel.status < 0 || channel.status > kHighestStatus) return std::nullopt;
    channels.push_back(channel);
  }
  return channels;
}

std::optional<SampleBlock> DecodeSamples(QByteArrayView message, std::vector<float>& storage) {
  const auto head = FromBytes<SamplesHead>(message);
  if (!HoldsItems<float>(message, head, kMostSamples) || !IsTime(head.server_start) ||
      !(std::abs(head.end_time_s) <= kLatestSecond)) {
    return std::nullopt;
  }
  storage.resize(head.count);
  std::copy_n(message.data() + sizeof head, head.count * sizeof(float), reinterpret_cast<char*>(storage.data()));
  return SampleBlock{head.channel, head.end_time_s, head.server_start, storage};
}

std::optional<SenderAnnouncement> DecodeAnnouncement(QByteArrayView datagram) {
  const auto head = FromBytes<DetectorHead>(datagram);
  if (std::cmp_less(datagram.size(), sizeof head) || head.head.length > datagram.size()) return std::nullopt;
  const QByteArrayView text = UpToNul(datagram.sliced(sizeof head));
  if (std::cmp_less(head.head.length, sizeof head + text.size()) || text.size() > kLongestAnnouncedText ||
      !IsRate(head.rate_hz) || head.channels < 0 || head.channels > kMostChannels) {
    return std::nullopt;
  }
  return SenderAnnouncement{head.rate_hz, head.channels, QString::fromUtf8(text)};
}

bool IsDetectorRequest(QByteArrayView datagram) {
  const auto head = FromBytes<NetMsgHeader>(datagram);
  return datagram.size() == sizeof(DetectorHead) && head.length == datagram.size() && head.type == kDetectorMark;
}

}  // namespace qelora::net
