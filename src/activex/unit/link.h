#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QLocalSocket>
#include <QObject>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace qelora::unit {

/// The argument that tells a hosted program its end of the socket; the descriptor follows it.
inline constexpr char kLinkArgument[] = "--unit-link=";

enum class MessageType : std::uint32_t {
  kValue = 1,      ///< host to program
  kText = 2,       ///< host to program; the payload is UTF-8
  kArray = 3,      ///< host to program; the payload is floats
  kShow = 4,       ///< host to program; the code is 1 to show and 0 to hide
  kKeepAlive = 5,  ///< program to host
  kResult = 6,     ///< program to host; the code is the kind, the payload is floats
};

struct MessageHeader {
  MessageType type;
  std::int32_t code = 0;
  double value = 0;
  std::uint64_t payload_bytes = 0;
};
static_assert(sizeof(MessageHeader) == 24);
static_assert(offsetof(MessageHeader, value) == 8 && offsetof(MessageHeader, payload_bytes) == 16);

struct Message {
  MessageHeader header;
  QByteArray payload;

  std::vector<float> Floats() const;
};

/// One end of the socket between a host and its program: whole messages, in order. It never blocks.
class Link : public QObject {
  Q_OBJECT

 public:
  /// Takes over a connected stream socket.
  explicit Link(int descriptor, QObject* parent = nullptr);

  bool IsOpen() const;
  /// False, and nothing is sent, when the link is closed, the payload is too long or the peer has stopped reading.
  bool Send(MessageHeader header, QByteArrayView payload = {});
  /// Ends the link without a further signal.
  void Close();

 signals:
  void Received(const qelora::unit::Message& message);
  /// The peer is gone, or sent something that is not a message.
  void Closed();

 private:
  void ReadMessages();

  QLocalSocket socket_;
};

}  // namespace qelora::unit
