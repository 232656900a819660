// The other process of the platform's tests. It does what its arguments say, prints a line, and stays until closed.

#include <QCoreApplication>
#include <csignal>
#include <cstdio>

#include "platform/clock.h"
#include "platform/close_request.h"
#include "platform/event_log.h"
#include "platform/named_mapping.h"
#include "platform/registry.h"
#include "platform/robust_mutex.h"
#include "platform/single_instance.h"

using namespace qelora::platform;

int main(int argc, char** argv) {
  QCoreApplication application(argc, argv);
  const CloseRequest close;
  QObject::connect(&close, &CloseRequest::Requested, &application, &QCoreApplication::quit);

  if (QCoreApplication::arguments().value(1) == "write") {
    const QString tag = QCoreApplication::arguments().value(2);
    for (int i = 0; i < 500; ++i) ReportEvent({.text = tag + QString::number(i)});
    for (int i = 0; i < 10; ++i) RegistryKey(Hive::kCurrentUser).Write(tag + QString::number(i), tag);
    return 0;
  }

  if (QCoreApplication::arguments().value(1) == "slept") {
    const auto slept = ClockThroughSleep().Now() - SystemClock().Now();
    std::printf("%ld\n", static_cast<long>(std::chrono::duration_cast<std::chrono::minutes>(slept).count()));
    return 0;
  }

  const auto instance = ClaimSingleInstance("peer");
  const auto mapping = NamedMapping::Open("block", 4096, [](auto bytes) {
    reinterpret_cast<RobustMutex*>(bytes.data())->Initialize();
    bytes.back() = std::byte{1};
    if (QCoreApplication::arguments().value(1) != "stop") return;
    std::puts("joining");
    std::fflush(stdout);
    std::raise(SIGSTOP);
  });
  if (instance) mapping->As<RobustMutex>()->lock();

  // Hands a block back to its sender, who is still waiting; answers anything else with its number.
  const Window window("peer", [](const Message& message) -> std::int64_t {
    if (message.id != WM_COPYDATA) return message.id;
    return SendMessage(static_cast<WindowId>(message.wparam), message, std::chrono::minutes(1)).value_or(-1) + 1;
  });
  std::printf("%u\n", window.Id());
  std::fflush(stdout);
  return QCoreApplication::exec();
}
