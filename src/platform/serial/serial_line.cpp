#include "platform/serial/serial_line.h"

#include <poll.h>

#include <QDeadlineTimer>
#include <QLockFile>
#include <algorithm>

#include "platform/file_lock.h"
#include "platform/program.h"
#include "platform/waiting.h"

namespace qelora::platform {
namespace {

constexpr qint64 kSliceMs = 50;
/// Ends a read from a sender that never pauses.
constexpr qint64 kMostBytes = 1 << 20;
/// No program takes longer to tell whether a port has its instrument.
constexpr std::chrono::seconds kLongestProbe{5};
constexpr std::chrono::milliseconds kRetryPause{100};
/// Leaves a port to other programs that have lost their instrument with the same hub.
constexpr std::chrono::seconds kTurnOfOthers{2};

/// Whether the device's lock file is that of a program that has ended. QSerialPort removes it, unless it is another
/// user's: then nobody else can.
bool HasStaleLock(const QString& device) {
  constexpr QLatin1String kDevices("/dev/");
  const QString name = device.startsWith(kDevices) ? device.mid(kDevices.size()) : device;
  qint64 holder = 0;
  return QLockFile("/var/lock/LCK.." + QString(name).replace('/', '_')).getLockInfo(&holder, nullptr, nullptr) &&
         !IsProcessRunning(holder);
}

}  // namespace

bool OpenAlone(QSerialPort& port, QString device) {
  port.setPortName(device);
  while (!port.open(QIODevice::ReadWrite)) {
    if (port.error() != QSerialPort::PermissionError || !HasStaleLock(device)) return false;
    // The lock file is named after the path, so by another path the same device has another lock.
    port.setPortName(device.prepend("/."));
  }
  // That keeps apart even those who came by different paths, and root, who may open what others hold.
  if (LockByte(port.handle(), 0, LockKind::kExclusive, LockWait::kTry)) return true;
  port.close();
  return false;
}

bool IsUnplugged(const QSerialPort& port) {
  pollfd hangup{port.handle(), 0, 0};  // It is told unasked.
  return ::poll(&hangup, 1, 0) > 0;
}

std::unique_ptr<SerialLine> SerialLine::Open(const SerialPort& port, int baud, std::stop_token stop,
                                             QSerialPort::StopBits stop_bits) {
  std::unique_ptr<SerialLine> line(new SerialLine(port, std::move(stop)));
  line->port_->setStopBits(stop_bits);
  if (!line->port_->setBaudRate(baud) || !OpenAlone(*line->port_, port.device)) return nullptr;
  return line;
}

bool SerialLine::Write(const QByteArray& bytes, std::chrono::milliseconds timeout) {
  const bool is_open = EnsureOpen();
  bool written =
      !std::exchange(has_returned_, false) && !stop_.stop_requested() && is_open && port_->write(bytes) == bytes.size();
  while (written && port_->bytesToWrite() > 0) written = Await(&QSerialPort::waitForBytesWritten, timeout);
  // What was reported as not sent must not go out with a later write.
  if (port_->bytesToWrite() > 0) port_->clear(QSerialPort::Output);
  return written;
}

QByteArray SerialLine::Read(std::chrono::milliseconds timeout) {
  if (!EnsureOpen()) return {};
  if (port_->bytesAvailable() > 0) timeout = {};
  while (port_->bytesAvailable() < kMostBytes && Await(&QSerialPort::waitForReadyRead, timeout)) timeout = {};
  return port_->readAll();
}

bool SerialLine::IsOpen() const {
  const QSerialPort::SerialPortError error = port_->error();
  return port_->isOpen() && (error == QSerialPort::NoError || error == QSerialPort::TimeoutError) &&
         !IsUnplugged(*port_);
}

bool SerialLine::EnsureOpen() {
  if (IsOpen()) return true;
  // Only when nobody holds it any more does a USB adapter get its old name back.
  if (port_->isOpen()) port_->close();
  if (probe_) return SeekInstrument();
  for (const SerialPort& port : ListSerialPorts()) {
    if (port.name == name_) device_ = port.device;
  }
  if (OpenAlone(*port_, device_)) return true;
  SleepUnlessStopped(kRetryPause, stop_);
  return false;
}

void SerialLine::FollowInstrument(Probe probe) {
  probe_ = std::move(probe);
  plugged_before_ = PluggedDevices();
}

bool SerialLine::SeekInstrument() {
  std::vector<SerialPort> ports = ListSerialPorts();
  std::erase_if(ports, [this](const SerialPort& port) {
    return port.name != name_ && plugged_before_.contains(LookAt(port.device));
  });
  for (std::size_t tried = 0; tried < ports.size() && next_probe_.hasExpired(); ++tried) {
    const SerialPort& port = ports[turn_++ % ports.size()];
    const auto candidate = Open(port, port_->baudRate(), stop_, port_->stopBits());
    if (candidate && probe_(*candidate)) {
      port_ = std::move(candidate->port_);
      name_ = port.name;
      device_ = port.device;
      plugged_before_ = PluggedDevices();
      return has_returned_ = true;
    }
    if (candidate) next_probe_.setRemainingTime(kTurnOfOthers);
  }
  SleepUnlessStopped(kRetryPause, stop_);
  return false;
}

bool SerialLine::Await(bool (QSerialPort::*wait)(int), std::chrono::milliseconds timeout) {
  const QDeadlineTimer deadline(timeout, Qt::PreciseTimer);
  while (!stop_.stop_requested()) {
    port_->clearError();
    if (((*port_).*wait)(static_cast<int>(std::min(deadline.remainingTime(), kSliceMs)))) return true;
    if (port_->error() != QSerialPort::TimeoutError || deadline.hasExpired()) break;
  }
  return false;
}

std::unique_ptr<SerialLine> FindSerialLine(int baud, const SerialLine::Probe& probe, const std::stop_token& stop) {
  std::unique_ptr<SerialLine> found;
  const auto is_tried = [&](const SerialPort& port) {
    if (found || stop.stop_requested()) return false;
    std::unique_ptr<SerialLine> line = SerialLine::Open(port, baud, stop);
    if (!line) return false;
    if (!probe(*line)) return true;
    line->FollowInstrument(probe);
    found = std::move(line);
    return true;
  };
  std::vector<SerialPort> untried = ListSerialPorts();
  const auto search = [&] {
    std::erase_if(untried, is_tried);
    return found || untried.empty() || stop.stop_requested();
  };
  // Another program may hold a port only while it looks for its own instrument.
  if (!search()) PollUntil(search, kLongestProbe, kRetryPause);
  return found;
}

}  // namespace qelora::platform
