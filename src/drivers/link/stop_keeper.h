#pragma once

#include <QByteArrayView>

namespace qelora::drivers::link {

class Slot;

/// Holds what stops each module, and sends it when this process has been killed. Any thread may call.
class StopKeeper {
 public:
  virtual ~StopKeeper() = default;

  /// Takes the bytes that stop the slot's module, and a copy of the connection that they belong on, in place of earlier
  /// ones.
  virtual void Keep(const Slot& slot, int connection, QByteArrayView stop) = 0;
  virtual void Drop(const Slot& slot) = 0;
};

}  // namespace qelora::drivers::link
