// Hosted, it echoes its commands. On its own it hosts a copy of itself, sends it the command named by its argument and
// prints the copy's process id.

#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "activex/unit/unit.h"
#include "activex/unit/unit_host.h"
#include "codes.h"

namespace {

using namespace qelora;

void Obey(unit::CDUnit& link, const unit::UnitCommand& command) {
  if (command.code == test::kPeerCrash) raise(SIGKILL);
  std::vector<float> echo{static_cast<float>(command.value)};
  for (const QChar c : command.text) echo.push_back(c.unicode());
  echo.insert(echo.end(), command.array.begin(), command.array.end());
  link.SendResults(echo, command.code);
  if (command.code == test::kPeerQuit) QCoreApplication::quit();
  while (command.code == test::kPeerHang) pause();
}

}  // namespace

int main(int argc, char** argv) {
  const QCoreApplication application(argc, argv);
  unit::CDUnit link;
  unit::UnitHost host;
  if (link.Attach()) {
    // Like a real program, which takes the signal in its event loop.
    signal(SIGTERM, SIG_IGN);
    QObject::connect(&link, &unit::CDUnit::CommandWaiting, [&] { Obey(link, *link.FetchCommand()); });
    QObject::connect(&link, &unit::CDUnit::ShowRequested,
                     [&](bool shown) { link.SendResult(shown, test::kPeerShown); });
    QObject::connect(&link, &unit::CDUnit::CloseRequested, &QCoreApplication::quit);
  } else {
    QObject::connect(&host, &unit::UnitHost::ResultReceived, [&] {
      std::printf("%lld\n", host.ProcessId());
      std::fflush(stdout);
    });
    host.Start("unit_peer");
    host.SetParam(QCoreApplication::arguments().value(1).toInt());
  }
  return QCoreApplication::exec();
}
