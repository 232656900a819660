#pragma once

#include <QString>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "drivers/usb/families.h"
#include "platform/job_thread.h"
#include "server/qxhost/lines_mark.h"
#include "server/qxhost/rack.h"

namespace qelora::qxhost {

/// For how long a new host keeps its first user waiting for the modules that are there.
inline constexpr std::chrono::seconds kPatienceForStartUps{10};

/// The drivers of the USB modules, real or emulated: starts each up on a thread of its own and keeps it in the rack.
/// For the main thread.
class UsbModules {
 public:
  /// Whatever names a module from its arrival to its removal.
  using Key = const void*;

  struct Arrival {
    const drivers::usb::Family& family;
    std::shared_ptr<drivers::usb::Device> device;
    QString place;                   ///< For the journal.
    std::optional<int> number = {};  ///< By default the lowest that is free in its type.
    /// By default a plain `DriverModule`.
    std::function<std::shared_ptr<qxadc::Module>(std::shared_ptr<drivers::Driver>)> make_module = {};
  };

  /// Where the last host has left the mark, the lines of the modules that are there go off.
  UsbModules(Rack& rack, LinesMark& lines_mark, const platform::Clock& clock = platform::SystemClock())
      : rack_(rack), lines_mark_(lines_mark), clock_(clock) {}
  ~UsbModules();

  /// Does not wait for the start-up.
  void Attach(Key key, Arrival arrival);
  void Detach(Key key);

  /// Waits a while for the modules that are there from the start. Only those that come later give a notice.
  void FinishFirstStartUps();

  /// Stops all modules before the computer sleeps, and gives them their settings again when it has woken.
  void FollowSleep(bool falls_asleep);

 private:
  struct Slot {
    std::shared_ptr<drivers::usb::Driver> driver;
    std::optional<qxadc::Address> address;  ///< Of a module that has started up. It belongs to the jobs.
    std::atomic<int> jobs_to_do = 0;
    platform::JobThread jobs;
  };

  void StartUp(Slot& slot, const Arrival& arrival);
  /// Whether it was in the rack.
  bool Remove(Slot& slot);
  static void Post(Slot& slot, std::function<void()> job);
  void WaitForJobs(std::chrono::seconds patience) const;

  Rack& rack_;
  LinesMark& lines_mark_;
  const platform::Clock& clock_;
  std::map<Key, Slot> slots_;
  std::atomic<bool> gives_notices_ = false;
};

}  // namespace qelora::qxhost
