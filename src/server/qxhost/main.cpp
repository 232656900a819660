#include <QCoreApplication>
#include <optional>
#include <string_view>

#include "drivers/btlink/bluez_radio.h"
#include "platform/close_request.h"
#include "platform/named_mutex.h"
#include "platform/thread_priority.h"
#include "platform/waiting.h"
#include "server/qxhost/bus_follower.h"
#include "server/qxhost/reports.h"
#include "server/qxhost/rig_follower.h"
#include "server/qxhost/service.h"
#include "server/qxhost/sleep_watcher.h"

namespace qelora::qxhost {
namespace {

/// Waits a while for a host that is just ending. Empty when another one stays.
std::optional<platform::NamedMutex> BecomeTheHost() {
  constexpr std::chrono::seconds kPatience{5};
  constexpr std::chrono::milliseconds kPause{5};
  std::optional<platform::NamedMutex> mutex;
  platform::PollUntil([&] { return (mutex = platform::NamedMutex::TryLock("QXHOST.EXE")).has_value(); }, kPatience,
                      kPause);
  return mutex;
}

int Run() {
  platform::CloseRequest close_request;
  const auto only_host = BecomeTheHost();
  if (!only_host) return 0;

  const QString rig = qEnvironmentVariable("QELORA_RIG");
  drivers::btlink::BluezRadio bluez;
  simulator::EmulatedRadio emulated_radio;
  Rack rack;
  LinesMark lines_mark;
  UsbModules usb_modules(rack, lines_mark);
  StopProcess stop_process;
  Links links(rack, rig.isEmpty() ? static_cast<drivers::btlink::Radio&>(bluez) : emulated_radio, stop_process);
  std::optional<BusFollower> bus_follower;
  std::optional<RigFollower> rig_follower;
  if (rig.isEmpty()) {
    bus_follower.emplace(usb_modules, stop_process);
  } else {
    rig_follower.emplace(rack, Buses{usb_modules, links, emulated_radio}, rig);
  }
  const platform::Deadline deadline = platform::DeadlineIn(kPatienceForStartUps);
  usb_modules.FinishFirstStartUps();
  links.WaitForOwn(deadline);

  platform::FileDescriptor listener = qxadc::ListenAsHost();
  if (!listener) {
    ReportError("не удаётся создать сокет: " + qt_error_string());
    return 1;
  }
  Service service(rack, links, std::move(listener));
  const SleepWatcher sleep_watcher([&](bool falls_asleep) {
    const std::jthread on_links([&] { links.FollowSleep(falls_asleep); });
    usb_modules.FollowSleep(falls_asleep);
  });
  QObject::connect(&service, &Service::Unused, &QCoreApplication::quit);
  QObject::connect(&close_request, &platform::CloseRequest::Requested, &QCoreApplication::quit);
  return QCoreApplication::exec();
}

}  // namespace
}  // namespace qelora::qxhost

int main(int argc, char** argv) {
  if (argc == 2 && std::string_view(argv[1]) == qelora::qxhost::StopProcess::kArgument) {
    return qelora::qxhost::StopProcess::Run();
  }
  qelora::platform::RaiseThreadPriority();
  QCoreApplication application(argc, argv);
  return qelora::qxhost::Run();
}
