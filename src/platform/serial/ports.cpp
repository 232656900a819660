#include "platform/serial/ports.h"

#include <QFileInfo>
#include <QSerialPortInfo>
#include <algorithm>

#include "platform/registry.h"

namespace qelora::platform {
namespace {

constexpr QLatin1String kPrefix("COM");

constexpr struct {
  QLatin1String device_prefix;
  unsigned first_number;
  unsigned count;
} kDeviceFamilies[] = {
    {QLatin1String("ttyS"), 1, 10}, {QLatin1String("ttyUSB"), 11, 40}, {QLatin1String("ttyACM"), 51, 40}};

std::vector<SerialPort> RegisteredPorts(const RegistryKey& key) {
  std::vector<SerialPort> ports;
  for (const QString& name : key.Names()) {
    if (name.size() > kPrefix.size() && name.startsWith(kPrefix, Qt::CaseInsensitive)) {
      ports.push_back({name, key.Read(name).value_or(QString())});
    }
  }
  return ports;
}

std::vector<SerialPort> PresentPorts() {
  std::vector<SerialPort> ports;
  for (const QSerialPortInfo& info : QSerialPortInfo::availablePorts()) {
    if (const auto name = DefaultPortName(info.portName())) ports.push_back({*name, info.systemLocation()});
  }
  return ports;
}

}  // namespace

std::vector<SerialPort> ListSerialPorts() {
  const RegistryKey key(Hive::kLocalMachine, kSerialPortsKey);
  std::vector<SerialPort> ports = key.Exists() ? RegisteredPorts(key) : PresentPorts();
  std::ranges::sort(ports, {}, [](const SerialPort& port) { return port.name.mid(kPrefix.size()).toInt(); });
  return ports;
}

PluggedDevice LookAt(const QString& device) {
  return {device, QFileInfo(device).metadataChangeTime()};
}

std::set<PluggedDevice> PluggedDevices() {
  std::set<PluggedDevice> devices;
  for (const SerialPort& port : ListSerialPorts()) {
    if (QFileInfo::exists(port.device)) devices.insert(LookAt(port.device));
  }
  return devices;
}

std::optional<QString> DefaultPortName(const QString& device_name) {
  for (const auto& [device_prefix, first_number, count] : kDeviceFamilies) {
    if (!device_name.startsWith(device_prefix)) continue;
    bool is_number = false;
    const unsigned index = device_name.mid(device_prefix.size()).toUInt(&is_number);
    if (is_number && index < count) return kPrefix + QString::number(first_number + index);
  }
  return std::nullopt;
}

}  // namespace qelora::platform
