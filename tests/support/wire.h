#pragma once

#include <QByteArray>
#include <QString>
#include <utility>
#include <vector>

#include "platform/bytes.h"
#include "support/home.h"
#include "support/rig.h"

namespace qelora::test {

/// The module as emulated firmware behind its family's USB driver. Its bits and rates must be the family's.
/// `wire_keys` are further members of `wire`: R"("kind": 2, "speed": "full")".
inline RigModule OnUsb(RigModule module, const QString& wire_keys = {}) {
  if (!module.more_keys.isEmpty()) module.more_keys += ", ";
  module.more_keys += R"("wire": {"bus": "usb")" + (wire_keys.isEmpty() ? "" : ", " + wire_keys) + '}';
  return module;
}

/// The commands that a module with `wire` has received.
class CommandTrace {
 public:
  static constexpr int kCommandBytes = 512;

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
  QString path_ = ScratchPath("commands");
};

/// The 16-bit word at a byte offset of a command.
inline int WordAt(const QByteArray& command, int offset) {
  return platform::FromBytes<std::uint16_t>(command.mid(offset));
}

}  // namespace qelora::test
