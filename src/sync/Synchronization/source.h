#pragma once

#include <QString>
#include <vector>

namespace qelora::synchronization {

inline constexpr int kMostRows = 134;

/// A source of time: a module with a GPS receiver or a PTP clock, or a serial port of the computer.
struct SyncSourceRow {
  QString name;

  int type = -1;
  int number = -1;
  int serial = -1;
  bool has_gps = false;
  bool has_ptp = false;
  bool on_network = false;

  bool is_serial_port = false;
  int port_number = 0;  ///< The n of "COMn".
  QString device = {};

  /// Whether the row's time is that of the module's PTP clock, which not every kind of module tells.
  bool ReadsModuleClock() const;
  QString Title() const;
  /// The name of the file for its receiver's stream.
  QString LogName() const;
};

/// The modules that keep time, then the serial ports. It leaves no module open.
std::vector<SyncSourceRow> DiscoverSources();

}  // namespace qelora::synchronization
