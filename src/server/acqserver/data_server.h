#pragma once

#include <memory>
#include <optional>
#include <thread>

#include "platform/named_mutex.h"
#include "platform/window.h"
#include "server/acqserver/devices/device_watcher.h"
#include "server/acqserver/lock_watch.h"
#include "server/acqserver/server_block.h"

namespace qelora::acqserver {

/// Waits until this process is the one server, which takes a moment when another is just ending. Empty when another
/// one is at work.
std::optional<platform::NamedMutex> BecomeOnlyServer();

/// The server's life: its window, the shared memory and the threads. Closing it ends the application's event loop.
class DataServer {
 public:
  explicit DataServer(platform::NamedMutex instance);
  /// Stops the modules and tells the clients that the server is gone.
  ~DataServer();

  /// False, with the reason in the journal, when the shared memory cannot be had.
  bool Start();

  void Close();

 private:
  std::int64_t Handle(const platform::Message& message);
  void AcquisitionThread(const std::stop_token& stop);

  // Clients start the next server as soon as the window is gone, so it is the last to go.
  platform::Window window_;
  platform::NamedMutex instance_;
  std::unique_ptr<SharedState> state_;
  std::optional<platform::NamedMapping> rings_;
  DeviceWatcher watcher_;
  std::optional<LockWatch> lock_watch_;
  std::jthread worker_;
  bool closing_ = false;
};

}  // namespace qelora::acqserver
