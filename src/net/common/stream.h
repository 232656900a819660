#pragma once

// Between the raw messages and the bytes of a connection.

#include <QByteArrayView>
#include <optional>
#include <span>
#include <vector>

#include "net/common/messages.h"

namespace qelora::net {

/// Each result lasts until the next call.
class MessagePacker {
 public:
  /// The packed form of a description, a status or a sample block; the raw one itself when packing gains nothing.
  QByteArrayView Pack(QByteArrayView raw);
  /// The raw form of any message. Empty when it is damaged, or would be longer than a message may be.
  std::optional<QByteArrayView> Unpack(QByteArrayView message);

 private:
  std::span<char> Payload() { return std::span(buffer_).subspan(sizeof(NetMsgHeader)); }
  QByteArrayView Finish(MessageType type, qsizetype payload_size);

  std::vector<char> buffer_ = std::vector<char>(kLongestMessage);
};

/// Cuts the bytes of a connection into messages, however they arrive.
class MessageFramer {
 public:
  /// Where the next bytes go. Call it once `Next` has nothing more; it ends the life of the messages given out.
  std::span<char> Room();
  void Filled(std::size_t size) { end_ += size; }

  /// Empty until a whole message is there.
  std::optional<QByteArrayView> Next();
  /// After a length that no message has, the start of the next one cannot be known.
  bool IsBroken() const { return is_broken_; }

 private:
  std::vector<char> buffer_ = std::vector<char>(kLongestMessage);
  std::size_t begin_ = 0;
  std::size_t end_ = 0;
  bool is_broken_ = false;
};

}  // namespace qelora::net
