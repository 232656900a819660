#pragma once

#include <functional>

#include "gateways/opcgate/reader.h"
#include "platform/serial/serial_line.h"

namespace qelora::opcgate {

/// A serial port on which a slave answers.
class RtuLine : public Reader::Line {
 public:
  /// `show_silence` is called when a reply has been awaited for long, and still is.
  RtuLine(platform::SerialLine& port, int speed, std::function<void()> show_silence, std::stop_token stop)
      : port_(port), speed_(speed), show_silence_(std::move(show_silence)), stop_(std::move(stop)) {}

  /// The transfer's status becomes good only by the whole answer to it.
  void Exchange(formats::ModbusTransfer& transfer, Reader::Duration patience) override;
  bool HearsMore(Reader::Duration patience) override;

 private:
  std::chrono::milliseconds TimeOf(int bytes) const;

  platform::SerialLine& port_;
  const int speed_;
  const std::function<void()> show_silence_;
  const std::stop_token stop_;
  char slave_ = 0;   ///< Its address.
  QByteArray more_;  ///< What has come since the last reply.
};

}  // namespace qelora::opcgate
