#pragma once

#include <map>
#include <mutex>

#include "drivers/link/stop_keeper.h"
#include "platform/file_descriptor.h"

namespace qelora::qxhost {

/// The keeper as a process of its own, which runs until the host's end from the first start of a module on a link, or
/// from the first module on the USB.
class StopProcess : public drivers::link::StopKeeper {
 public:
  StopProcess() = default;
  ~StopProcess() override;

  /// With this argument `qxhost` is that process, and its standard input is the socket to the host.
  static constexpr char kArgument[] = "--keep-stops";
  static int Run();

  void Keep(const drivers::link::Slot& slot, int connection, QByteArrayView stop) override;
  void Drop(const drivers::link::Slot& slot) override;
  /// A host that is killed from now on is started anew, which stops all modules on the USB.
  void KeepHost();

 private:
  /// What crosses the socket, with the connection unless there is nothing to keep.
  struct Note {
    const drivers::link::Slot* slot = nullptr;  ///< Null for one about the host.
    bool keeps_host = false;
    int bytes = 0;
    char stop[1024]{};
  };
  struct Kept {
    platform::FileDescriptor connection;
    Note note;
  };

  /// These have the mutex held. False when there is no such process any more.
  bool Send(const Note& note, int connection = -1) const;
  /// For a process that has been killed.
  void StartAnew();

  std::mutex mutex_;
  platform::FileDescriptor socket_;
  bool keeps_host_ = false;
  std::map<const drivers::link::Slot*, Kept> kept_;
};

}  // namespace qelora::qxhost
