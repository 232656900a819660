#pragma once

#include <atomic>
#include <chrono>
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

  /// None of these waits, whatever other threads or the host are doing. A reader of many modules asks the first for
  /// each of them, so a yes is trusted for a millisecond, or until a call fails.
  bool IsAlive() const;
  std::optional<ModuleState> Read(Address address) const { return table_.As<ModuleTable>()->Read(address); }
  const LinkTable& Links() const { return table_.As<ModuleTable>()->Links(); }
  bool GiveSignOfLife(Address address) const { return table_.As<ModuleTable>()->GiveSignOfLife(address); }

  /// What the process has left on may stay on. It is not said while a call is unanswered: an "on" may still be waiting,
  /// and the "off" behind it would be refused as outdated. Does not wait.
  void SayFarewell() const;

  /// Waits for the reply; its status is `kNotReady` or `kTimeOut` when none came.
  Reply Call(Request request, platform::FileDescriptor* descriptor);

 private:
  /// The reply to a call whose connection has broken.
  Reply HungUp();

  const platform::FileDescriptor socket_;
  const SharedMemory table_;
  mutable std::atomic<std::chrono::steady_clock::time_point> trusted_until_{};
  std::atomic<bool> is_answered_ = true;  ///< The last call.
  std::mutex call_mutex_;
  std::uint64_t sequence_ = 0;
};

}  // namespace qelora::qxadc
