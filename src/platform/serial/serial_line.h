#pragma once

#include <QByteArray>
#include <QDeadlineTimer>
#include <QEventLoop>
#include <QSerialPort>
#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>

#include "platform/serial/ports.h"

namespace qelora::platform {

/// Opens a device for reading and writing, shared with nobody. What a killed program has left does not stand in the
/// way.
bool OpenAlone(QSerialPort& port, QString device);

/// Whether an open port's device has gone. QSerialPort may report no error then, only that nothing comes.
bool IsUnplugged(const QSerialPort& port);

/// An open port with 8 data bits and no parity, shared with nobody. Its calls wait, so it is for a worker
/// thread, which also opens and destroys it. They fail soon after a stop is requested, and while the port is unplugged.
class SerialLine {
 public:
  /// Whether the instrument that is looked for is at that line.
  using Probe = std::function<bool(SerialLine&)>;

  /// Null when the port is missing, taken, or cannot be set up.
  static std::unique_ptr<SerialLine> Open(const SerialPort& port, int baud, std::stop_token stop = {},
                                          QSerialPort::StopBits stop_bits = QSerialPort::OneStop);

  /// From now on the instrument is also found when it has been unplugged and comes back at another port. That takes
  /// time, so the first write after its return fails: it may have been meant for before.
  void FollowInstrument(Probe probe);

  /// "COMn".
  const QString& Name() const { return name_; }
  const QString& Device() const { return device_; }

  /// False from when the port is unplugged until a call that finds it back.
  bool IsOpen() const;

  /// From now on a stop does not end its calls.
  void OutliveStop() { stop_ = {}; }

  /// True when all bytes were handed to the driver in time.
  bool Write(const QByteArray& bytes, std::chrono::milliseconds timeout);
  /// All that has been received and not yet read. When that is nothing, it waits for the first bytes.
  QByteArray Read(std::chrono::milliseconds timeout = {});

 private:
  SerialLine(const SerialPort& port, std::stop_token stop)
      : name_(port.name), device_(port.device), stop_(std::move(stop)) {}

  /// Opens a port again that was unplugged and is back, be it as another device.
  bool EnsureOpen();
  /// Probes one of the ports that may have the instrument now: the one where it was, and those plugged in since.
  bool SeekInstrument();
  /// Repeats one of the port's waits in short slices. False after a time-out, a stop or a failure of the port.
  bool Await(bool (QSerialPort::*wait)(int), std::chrono::milliseconds timeout);

  QString name_;
  QString device_;
  std::stop_token stop_;
  /// Never run: it gives a plain thread the event dispatcher on which the port insists.
  QEventLoop dispatcher_;
  std::unique_ptr<QSerialPort> port_ = std::make_unique<QSerialPort>();

  Probe probe_;
  std::set<PluggedDevice> plugged_before_;
  std::size_t turn_ = 0;
  QDeadlineTimer next_probe_{0};
  bool has_returned_ = false;
};

/// Opens one port after the other, and returns the first on which `probe` recognises its instrument; else null. It
/// comes back to those that are taken for some seconds. The line then follows the instrument.
std::unique_ptr<SerialLine> FindSerialLine(int baud, const SerialLine::Probe& probe, const std::stop_token& stop = {});

}  // namespace qelora::platform
