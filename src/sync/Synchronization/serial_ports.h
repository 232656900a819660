#pragma once

#include <QByteArray>
#include <QSerialPort>
#include <QTimer>
#include <functional>
#include <map>
#include <set>
#include <span>

#include "sync/Synchronization/settings.h"

namespace qelora::synchronization {

/// The computer's serial ports. Each is open while it is an input, or the output of a row that is one.
class SerialPorts {
 public:
  using Receiver = std::function<void(int row, const QByteArray& bytes)>;

  /// The rows must outlive this.
  SerialPorts(std::span<const SyncSourceRow> rows, const Receiver& receiver);

  void Apply(const SyncSettings& settings);
  /// Tries to open the ports that were unplugged while they were open.
  void ReopenLost();
  /// Whether the row's port is an input and could be opened, and has not failed since.
  bool IsReceiving(int row) const;
  /// Copies a row's stream to its output port, unless that is an input itself.
  void Forward(int row, const QByteArray& bytes);

 private:
  void CloseUnplugged();
  void ApplyToPort(int port_row, const SyncSettings& previous);
  bool Open(int port_row);

  std::span<const SyncSourceRow> rows_;
  SyncSettings settings_;
  std::map<int, QSerialPort> ports_;  ///< By row.
  std::set<int> lost_;                ///< The rows of ports that are needed but taken or unplugged.
  QTimer watch_;
};

}  // namespace qelora::synchronization
