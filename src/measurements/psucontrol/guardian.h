#pragma once

#include <QString>
#include <optional>

#include "platform/file_descriptor.h"

namespace qelora::psucontrol {

/// A small process that outlives the program, however that ends, and then switches the supply's outputs off. It begins
/// when this object ends, or the program with it.
class Guardian {
 public:
  explicit Guardian(const QString& port_device) { StandBy(port_device); }

  /// Starts another if it has been killed, or the supply is now at another port.
  void StandBy(const QString& port_device);
  /// The outputs are off, and it need not come into action.
  void Dismiss() const;

  /// The guardian's own `main`: empty when the program was not started as one.
  static std::optional<int> RunIfAsked(int argc, char** argv);

 private:
  QString port_device_;
  /// The far end is the guardian's standard input.
  platform::FileDescriptor lifeline_;
};

}  // namespace qelora::psucontrol
