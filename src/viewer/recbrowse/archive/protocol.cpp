#include "viewer/recbrowse/archive/protocol.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/bytes.h"
#include "platform/text.h"

namespace qelora::recbrowse {
namespace {

using platform::BytesOf;
using platform::FromBytes;

constexpr std::uint32_t kWidthBits = 0xFF;
constexpr std::uint32_t kFloatBit = 0x100;
constexpr int kAveragingShift = 9;
constexpr std::uint32_t kAveragingBits = 0xF;
constexpr int kBitsPerWord = 16;

/// How every message begins, and all of the shortest.
struct MessageHead {
  std::int32_t length;
  ArchiveCode code;
  std::uint32_t server_index;
};
static_assert(sizeof(MessageHead) == 12);

struct InfoHead {
  MessageHead head;
  std::int32_t count;
};
static_assert(sizeof(InfoHead) == 16);

struct DataHead {
  MessageHead head;
  std::uint16_t count;
  std::uint16_t unused;
};
static_assert(sizeof(DataHead) == 16);

struct ProxyHead {
  MessageHead head;
  in_addr server;
};
static_assert(sizeof(ProxyHead) == 16);

/// The request for data, and the reply that announces it.
struct SignalMessage {
  MessageHead head;
  std::int32_t minus_one;
  std::int64_t count;
  ArchiveSignalRecord record;
};
static_assert(sizeof(SignalMessage) == 352);
static_assert(offsetof(SignalMessage, record) == 24);

template <typename From, typename To>
void CopySignalNumbers(const From& from, To& to) {
  to.start_time = WholeSeconds(static_cast<double>(from.start_time));
  to.duration_s = from.duration_s;
  to.frq_hz = from.frq_hz;
  to.scale = from.scale;
  to.dc = from.dc;
  to.gain = from.gain;
  to.abs_volt = from.abs_volt;
  to.frh = from.frh;
  to.max_level = from.max_level;
  to.sense = from.sense;
  to.ampl = from.ampl;
  to.refer = from.refer;
  to.afch = from.afch;
  to.aver_time_s = from.aver_time_s;
}

ArchiveSignalRecord ToRecord(const SignalDescriptor& signal) {
  ArchiveSignalRecord record{};
  CopySignalNumbers(signal, record);
  platform::WriteField(record.channel_name, signal.channel_name);
  platform::WriteField(record.convert, signal.convert);
  record.format_bits = (kBitsPerWord * signal.SampleWords() & kWidthBits) | (signal.IsFloat() ? kFloatBit : 0) |
                       signal.averaging << kAveragingShift;
  return record;
}

std::optional<SignalDescriptor> FromRecord(const ArchiveSignalRecord& record) {
  if (!std::isnormal(record.frq_hz) || record.frq_hz < 0 || !std::isfinite(record.duration_s) ||
      record.duration_s < 0 || !std::isfinite(record.aver_time_s)) {
    return std::nullopt;
  }
  const bool is_float = record.format_bits & kFloatBit;
  const std::uint32_t width = record.format_bits & kWidthBits;
  const std::uint32_t words = is_float && width == 0 ? 2 : (width + kBitsPerWord - 1) / kBitsPerWord;
  SignalDescriptor signal{.channel_name = platform::ReadField(record.channel_name),
                          .convert = platform::ReadField(record.convert),
                          .format = (is_float ? "f" : "i") + (words >= 2 ? QString::number(words) : QString()),
                          .averaging = record.format_bits >> kAveragingShift & kAveragingBits};
  CopySignalNumbers(record, signal);
  return signal;
}

InfoReply ParseInfo(QByteArrayView message) {
  const auto [head, count] = FromBytes<InfoHead>(message);
  if (std::cmp_less(message.size(), sizeof(InfoHead)) || count < 0) return {head.server_index, std::nullopt};
  std::vector<SignalDescriptor> channels;
  for (const auto& record : platform::VectorFromBytes<ArchiveSignalRecord>(message.sliced(sizeof(InfoHead)))) {
    const std::optional<SignalDescriptor> channel = FromRecord(record);
    if (std::ssize(channels) < count && channel && channel->duration_s > 0) channels.push_back(*channel);
  }
  return {head.server_index, std::move(channels)};
}

ParamsReply ParseParams(QByteArrayView message) {
  if (std::cmp_less(message.size(), sizeof(SignalMessage))) return {};
  const auto reply = FromBytes<SignalMessage>(message);
  return {reply.count, FromRecord(reply.record)};
}

std::optional<Reply> ParseData(QByteArrayView message) {
  const qsizetype bytes = FromBytes<DataHead>(message).count * sizeof(float);
  if (std::cmp_less(message.size(), sizeof(DataHead) + bytes)) return std::nullopt;
  return DataReply{platform::VectorFromBytes<float>(message.sliced(sizeof(DataHead), bytes))};
}

std::optional<Reply> ParseReply(QByteArrayView message) {
  switch (FromBytes<MessageHead>(message).code) {
    case ArchiveCode::ARCH_REP_INFO:
      return ParseInfo(message);
    case ArchiveCode::ARCH_REP_PARAMS:
      return ParseParams(message);
    case ArchiveCode::ARCH_REP_DATA:
      return ParseData(message);
    default:
      return std::nullopt;
  }
}

}  // namespace

QByteArray ProbeMessage() {
  return BytesOf(MessageHead{sizeof(MessageHead), ArchiveCode::ARCH_PROBE, 0}).toByteArray();
}

QByteArray InfoRequest(int server_index) {
  const MessageHead head{sizeof head, ArchiveCode::ARCH_REQ_INFO, static_cast<std::uint32_t>(server_index)};
  return BytesOf(head).toByteArray();
}

QByteArray DataRequest(const SignalDescriptor& request) {
  const SignalMessage message{{sizeof message, ArchiveCode::ARCH_REQ_DATA, 0}, -1, 0, ToRecord(request)};
  return BytesOf(message).toByteArray();
}

QByteArray WrapForProxy(const QByteArray& request, in_addr server) {
  const auto length = static_cast<std::int32_t>(sizeof(ProxyHead) + request.size());
  return BytesOf(ProxyHead{{length, ArchiveCode::ARCH_PROXY, 0}, server}).toByteArray() + request;
}

std::optional<Reply> ReplyStream::Next() {
  while (std::cmp_greater_equal(buffer_.size(), sizeof(MessageHead))) {
    const std::int32_t length = FromBytes<MessageHead>(buffer_).length;
    if (length > kLongestMessageBytes) return OversizedReply{};
    if (length <= 0) buffer_.clear();
    if (length <= 0 || buffer_.size() < length) break;
    std::optional<Reply> reply = ParseReply(QByteArrayView(buffer_).first(length));
    buffer_.remove(0, length);
    if (reply) return reply;
  }
  return std::nullopt;
}

}  // namespace qelora::recbrowse
