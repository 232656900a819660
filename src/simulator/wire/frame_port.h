#pragma once

#include <QByteArray>
#include <optional>

#include "platform/bytes.h"
#include "platform/network.h"

namespace qelora::simulator {

/// A module's end of one connection. Nothing here waits, and a connection that fails closes.
class FramePort {
 public:
  explicit FramePort(qsizetype frame_bytes) : frame_bytes_(frame_bytes) {}

  /// In place of the one that there was.
  void Open(platform::StreamSocket socket);
  void Close();
  bool IsOpen() const { return socket_.has_value(); }

  /// The next frame, once all of it has come, and again until it is consumed.
  template <typename Frame>
  std::optional<Frame> Peek() {
    return Fill() ? std::optional(platform::FromBytes<Frame>(input_)) : std::nullopt;
  }
  void Consume() { input_.resize(0); }

  /// What is written leaves with `Flush`, as far as the peer reads.
  void Write(QByteArrayView bytes);
  void Flush();
  /// False while the peer is far behind.
  bool HasRoom() const;

  /// What to wait for before there is more to do.
  pollfd Watch() const;

 private:
  bool Fill();

  const qsizetype frame_bytes_;
  std::optional<platform::StreamSocket> socket_;
  QByteArray input_;
  QByteArray output_;
};

}  // namespace qelora::simulator
