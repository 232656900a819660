#include "net/common/stream.h"

#include <algorithm>
#include <cstring>

#include "formats/compressor.h"
#include "platform/bytes.h"

namespace qelora::net {
namespace {

struct Forms {
  MessageType raw;
  MessageType packed;
};
constexpr Forms kForms[] = {
    {NETMSG_CHANNELS_RAW, NETMSG_CHANNELS}, {NETMSG_STATUS_RAW, NETMSG_STATUS}, {NETMSG_DATA_RAW, NETMSG_DATA}};

/// Null when the message is not in that form.
const Forms* FormsOf(QByteArrayView message, MessageType Forms::*form) {
  const Forms* found = std::ranges::find(kForms, platform::FromBytes<NetMsgHeader>(message).type, form);
  return found == std::end(kForms) ? nullptr : found;
}

}  // namespace

QByteArrayView MessagePacker::Pack(QByteArrayView raw) {
  const QByteArrayView payload = raw.sliced(sizeof(NetMsgHeader));
  int size = static_cast<int>(std::min<qsizetype>(payload.size(), std::ssize(Payload())));
  const int result =
      formats::ZipCompressor().compress(Payload().data(), &size, payload.data(), static_cast<int>(payload.size()));
  return result == formats::Compressor::kOk ? Finish(FormsOf(raw, &Forms::raw)->packed, size) : raw;
}

std::optional<QByteArrayView> MessagePacker::Unpack(QByteArrayView message) {
  const Forms* forms = FormsOf(message, &Forms::packed);
  if (!forms) return message;
  const auto size = formats::ZipCompressor::UncompressWithin(Payload(), message.sliced(sizeof(NetMsgHeader)));
  if (!size) return std::nullopt;
  return Finish(forms->raw, *size);
}

QByteArrayView MessagePacker::Finish(MessageType type, qsizetype payload_size) {
  const NetMsgHeader head{static_cast<std::int32_t>(sizeof head + payload_size), type};
  std::memcpy(buffer_.data(), &head, sizeof head);
  return {buffer_.data(), head.length};
}

std::span<char> MessageFramer::Room() {
  std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
  end_ -= std::exchange(begin_, 0);
  return std::span(buffer_).subspan(end_);
}

std::optional<QByteArrayView> MessageFramer::Next() {
  const QByteArrayView pending(buffer_.data() + begin_, buffer_.data() + end_);
  if (std::cmp_less(pending.size(), sizeof(std::int32_t))) return std::nullopt;
  const auto length = platform::FromBytes<std::int32_t>(pending);
  is_broken_ = std::cmp_less(length, sizeof(NetMsgHeader)) || length > kLongestMessage;
  if (is_broken_ || length > pending.size()) return std::nullopt;
  begin_ += length;
  return pending.first(length);
}

}  // namespace qelora::net
