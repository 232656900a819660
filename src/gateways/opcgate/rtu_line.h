#pragma once

#include "gateways/opcgate/reader.h"
#include "platform/serial/serial_line.h"

namespace qelora::opcgate {

/// A serial port on which a slave answers.
class RtuLine : public Reader::Line {
 public:
  RtuLine(platform::SerialLine& port, int speed, std::stop_token stop)
      : port_(port), speed_(speed), stop_(std::move(stop)) {}

  /// The transfer's status becomes good only by the whole answer to it.
  void Exchange(formats::ModbusTransfer& transfer, Reader::Duration patience) override;
  bool HearsMore(Reader::Duration patience) override;

 private:
  std::chrono::milliseconds TimeOf(int bytes) const;

  platform::SerialLine& port_;
  const int speed_;
  const std::stop_token stop_;
  QByteArray more_;  ///< What has come since the last reply.
};

}  // namespace qelora::opcgate
