#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "qxadc/protocol.h"

namespace qelora::qxadc {

/// A process's connection to the host. Its end, however it comes, gives back all that the process held there.
class Connection {
 public:
  /// Null when no host runs.
  static std::unique_ptr<Connection> Attach();
  /// Starts the host if none runs. Null when that fails.
  static std::unique_ptr<Connection> AttachOrStart();

  Connection(platform::FileDescriptor socket, SharedMemory table);

  /// Neither of these waits, whatever other threads or the host are doing.
  bool IsAlive() const;
  std::optional<ModuleState> Read(Address address) const { return table_.As<ModuleTable>()->Read(address); }

  /// Waits for the reply; its status is `kNotReady` or `kTimeOut` when none came.
  Reply Call(Request request, platform::FileDescriptor* descriptor);

 private:
  const platform::FileDescriptor socket_;
  const SharedMemory table_;
  std::mutex call_mutex_;
  std::uint64_t sequence_ = 0;
};

}  // namespace qelora::qxadc
