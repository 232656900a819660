#include "sync/Synchronization/serial_ports.h"

#include <utility>

#include "platform/serial/serial_line.h"

namespace qelora::synchronization {
namespace {

/// A port that is slower than its source, or stuck, loses bytes rather than hoard them.
constexpr qint64 kMostUnwrittenBytes = 16'384;
/// Until it is closed, a port that is unplugged keeps the event loop busy.
constexpr std::chrono::milliseconds kWatchPeriod{50};

}  // namespace

SerialPorts::SerialPorts(std::span<const SyncSourceRow> rows, const Receiver& receiver) : rows_(rows) {
  for (int row = 0; row < std::ssize(rows); ++row) {
    if (!rows[row].is_serial_port) continue;
    QSerialPort& port = ports_[row];
    QObject::connect(&port, &QSerialPort::readyRead, [&port, row, receiver] { receiver(row, port.readAll()); });
  }
  watch_.callOnTimeout([this] { CloseUnplugged(); });
  watch_.start(kWatchPeriod);
}

void SerialPorts::Apply(const SyncSettings& settings) {
  const SyncSettings previous = std::exchange(settings_, settings);
  for (const auto& entry : ports_) ApplyToPort(entry.first, previous);
}

void SerialPorts::ReopenLost() {
  std::erase_if(lost_, [this](int row) { return ports_.at(row).isOpen() || Open(row); });
}

bool SerialPorts::IsReceiving(int row) const {
  return IsInput(settings_, rows_[row]) && ports_.at(row).isOpen();
}

void SerialPorts::Forward(int row, const QByteArray& bytes) {
  for (auto& [port_row, port] : ports_) {
    if (rows_[port_row].port_number != settings_.output_port[row] || IsInput(settings_, rows_[port_row])) continue;
    if (port.isOpen() && port.bytesToWrite() < kMostUnwrittenBytes) port.write(bytes);
  }
}

void SerialPorts::CloseUnplugged() {
  for (auto& [row, port] : ports_) {
    if (!port.isOpen() || !platform::IsUnplugged(port)) continue;
    port.close();
    lost_.insert(row);
  }
}

void SerialPorts::ApplyToPort(int port_row, const SyncSettings& previous) {
  QSerialPort& port = ports_.at(port_row);
  const SyncSourceRow& own = rows_[port_row];
  bool needed = IsInput(settings_, own);
  const bool is_input = needed;
  if (is_input || settings_.baud_rate[port_row] != previous.baud_rate[port_row]) {
    port.setBaudRate(settings_.baud_rate[port_row]);
  }
  for (int row = 0; row < std::ssize(rows_) && !is_input; ++row) {
    if (settings_.output_port[row] != own.port_number || !IsInput(settings_, rows_[row])) continue;
    needed = true;
    // An output begins at its source's rate; the user may then give the port another.
    if (!port.isOpen() || previous.output_port[row] != own.port_number) port.setBaudRate(settings_.baud_rate[row]);
  }

  if (!needed) lost_.erase(port_row);
  if (!needed && port.isOpen()) port.close();
  if (needed && !port.isOpen() && !Open(port_row)) lost_.insert(port_row);
}

bool SerialPorts::Open(int port_row) {
  QSerialPort& port = ports_.at(port_row);
  if (!platform::OpenAlone(port, rows_[port_row].device)) return false;
  port.setDataTerminalReady(true);
  port.setRequestToSend(false);
  return true;
}

}  // namespace qelora::synchronization
