#pragma once

#include <unistd.h>

#include <QByteArray>
#include <QString>
#include <utility>
#include <vector>

#include "platform/bytes.h"
#include "support/home.h"
#include "support/rig.h"

namespace qelora::test {

inline RigModule OnBus(RigModule module, const QString& bus_keys, const QString& wire_keys) {
  if (!module.more_keys.isEmpty()) module.more_keys += ", ";
  module.more_keys += R"("wire": {)" + bus_keys + (wire_keys.isEmpty() ? "" : ", " + wire_keys) + '}';
  return module;
}

/// The module as emulated firmware behind its family's USB driver. Its bits and rates must be the family's.
/// `wire_keys` are further members of `wire`: R"("kind": 2, "speed": "full")".
inline RigModule OnUsb(RigModule module, const QString& wire_keys = {}) {
  return OnBus(std::move(module), R"("bus": "usb")", wire_keys);
}

/// The same on Bluetooth, and on the Ethernet.
inline RigModule OnBluetooth(RigModule module, const QString& wire_keys = {}) {
  return OnBus(std::move(module), R"("bus": "bluetooth")", wire_keys);
}

inline constexpr int kModulePort = 1808;
inline RigModule OnEthernet(RigModule module, const QString& address, const QString& wire_keys = {}) {
  return OnBus(std::move(module),
               QString(R"("bus": "ethernet", "address": "%1", "port": %2)").arg(address).arg(kModulePort), wire_keys);
}

/// A loopback address that no other test has at this time. There are four, 0 to 3, for each process.
inline QString OwnAddress(int index = 0) {
  const auto number = static_cast<std::uint32_t>(::getpid()) << 2 | index;
  return QString("127.%1.%2.%3").arg(number >> 16 & 0xFF).arg(number >> 8 & 0xFF).arg(number & 0xFF);
}

/// The commands that a module with `wire` has received.
class CommandTrace {
 public:
  static constexpr int kCommandBytes = 512;

  /// Each module needs a name of its own.
  explicit CommandTrace(const QString& name = "commands") : path_(ScratchPath(name)) {}

  /// One of the `wire_keys`.
  QString Key() const { return QString(R"("trace": "%1")").arg(path_); }

  std::vector<QByteArray> Commands() const {
    const QByteArray bytes = ReadFile(path_);
    std::vector<QByteArray> commands;
    for (qsizetype at = 0; at + kCommandBytes <= bytes.size(); at += kCommandBytes)
      commands.push_back(bytes.mid(at, kCommandBytes));
    return commands;
  }

 private:
  QString path_;
};

/// The 16-bit word at a byte offset of a command.
inline int WordAt(const QByteArray& command, int offset) {
  return platform::FromBytes<std::uint16_t>(command.mid(offset));
}

}  // namespace qelora::test
