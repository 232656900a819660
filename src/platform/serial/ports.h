#pragma once

#include <QDateTime>
#include <QString>
#include <optional>
#include <set>
#include <vector>

/// The names "COMn" by which programs know serial ports. See docs/formats/serial-ports.md.
namespace qelora::platform {

/// In the machine's hive. When it exists, its values are the only ports: "COM3" = "/dev/ttyUSB0".
inline constexpr char kSerialPortsKey[] = "SOFTWARE\\QEL\\Qelora\\SerialPorts";

struct SerialPort {
  QString name;
  QString device;  ///< A path, for `QSerialPort::setPortName`.

  bool operator==(const SerialPort&) const = default;
};

/// The ports of the registry, or else the machine's on-board and USB ports; in the order of their numbers.
std::vector<SerialPort> ListSerialPorts();

/// A port's device, and since when it has been plugged in.
using PluggedDevice = std::pair<QString, QDateTime>;

PluggedDevice LookAt(const QString& device);
/// Those of the ports that are present.
std::set<PluggedDevice> PluggedDevices();

/// The name of a device such as "ttyUSB0" while the registry lists no ports. It does not depend on what else is plugged
/// in. Empty for a device that is neither on-board nor USB.
std::optional<QString> DefaultPortName(const QString& device_name);

}  // namespace qelora::platform
