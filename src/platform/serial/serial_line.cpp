#include "platform/serial/serial_line.h"

#include <QDeadlineTimer>
#include <algorithm>

namespace qelora::platform {
namespace {

constexpr qint64 kSliceMs = 50;
/// Ends a read from a sender that never pauses.
constexpr qint64 kMostBytes = 1 << 20;

}  // namespace

std::unique_ptr<SerialLine> SerialLine::Open(const SerialPort& port, int baud, std::stop_token stop,
                                             QSerialPort::StopBits stop_bits) {
  std::unique_ptr<SerialLine> line(new SerialLine(port.name, std::move(stop)));
  line->port_.setPortName(port.device);
  line->port_.setStopBits(stop_bits);
  if (!line->port_.setBaudRate(baud) || !line->port_.open(QIODevice::ReadWrite)) return nullptr;
  return line;
}

bool SerialLine::Write(const QByteArray& bytes, std::chrono::milliseconds timeout) {
  bool written = !stop_.stop_requested() && port_.write(bytes) == bytes.size();
  while (written && port_.bytesToWrite() > 0) written = Await(&QSerialPort::waitForBytesWritten, timeout);
  // What was reported as not sent must not go out with a later write.
  if (port_.bytesToWrite() > 0) port_.clear(QSerialPort::Output);
  return written;
}

QByteArray SerialLine::Read(std::chrono::milliseconds timeout) {
  if (port_.bytesAvailable() > 0) timeout = {};
  while (port_.bytesAvailable() < kMostBytes && Await(&QSerialPort::waitForReadyRead, timeout)) timeout = {};
  return port_.readAll();
}

bool SerialLine::Await(bool (QSerialPort::*wait)(int), std::chrono::milliseconds timeout) {
  const QDeadlineTimer deadline(timeout, Qt::PreciseTimer);
  while (!stop_.stop_requested()) {
    port_.clearError();
    if ((port_.*wait)(static_cast<int>(std::min(deadline.remainingTime(), kSliceMs)))) return true;
    if (port_.error() != QSerialPort::TimeoutError || deadline.hasExpired()) break;
  }
  return false;
}

std::unique_ptr<SerialLine> FindSerialLine(int baud, const std::function<bool(SerialLine&)>& probe,
                                           const std::stop_token& stop) {
  for (const SerialPort& port : ListSerialPorts()) {
    if (stop.stop_requested()) break;
    if (std::unique_ptr<SerialLine> line = SerialLine::Open(port, baud, stop); line && probe(*line)) return line;
  }
  return nullptr;
}

}  // namespace qelora::platform
