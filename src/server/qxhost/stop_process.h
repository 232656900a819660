#pragma once

#include <mutex>

#include "drivers/link/stop_keeper.h"
#include "platform/file_descriptor.h"

namespace qelora::qxhost {

/// The keeper as a process of its own, which runs from the first start of a module on a link until the host's end.
class StopProcess : public drivers::link::StopKeeper {
 public:
  /// With this argument `qxhost` is that process, and its standard input is the socket to the host.
  static constexpr char kArgument[] = "--keep-stops";
  static int Run();

  void Keep(const drivers::link::Slot& slot, int connection, QByteArrayView stop) override;
  void Drop(const drivers::link::Slot& slot) override;

 private:
  struct Note;

  std::mutex mutex_;
  platform::FileDescriptor socket_;
};

}  // namespace qelora::qxhost
