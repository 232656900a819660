#pragma once

#include <QString>

#include "platform/file_descriptor.h"

namespace qelora::test {

/// A serial port without hardware, whose end unplugs it. Its device has the first free name in the current home's
/// scratch folder: the system gives the number of a pseudo-terminal that has gone to the next one of any process, and
/// the port would become another test's.
class PseudoTerminal {
 public:
  /// The flags are for `open`. Throws when there is no pseudo-terminal.
  explicit PseudoTerminal(int flags = 0);
  ~PseudoTerminal();

  const QString& Device() const { return device_; }
  const platform::FileDescriptor& far_end() const { return far_end_; }
  /// Held open, so that the port outlasts the programs that use it.
  const platform::FileDescriptor& near_end() const { return near_end_; }

 private:
  platform::FileDescriptor far_end_;
  platform::FileDescriptor near_end_;
  QString device_;
};

}  // namespace qelora::test
