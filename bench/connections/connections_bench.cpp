#include <QElapsedTimer>
#include <csignal>
#include <stdexcept>

#include "devices/ethsetup/main_dialog.h"
#include "server/pathctl/suite_files.h"
#include "support/process.h"
#include "support/settled_load.h"
#include "support/speed_target.h"
#include "support/wire.h"

namespace qelora::ethsetup {
namespace {

/// A tray server that has linked so many modules, and still tries one more that is not there.
class LinkedModules {
 public:
  explicit LinkedModules(int count) : rig_(Modules(count)) {
    if (!devices::WriteBrokerList(pathctl::ConfigPath(devices::kBrokerListName), Entries(count + 1))) {
      throw std::runtime_error("no list");
    }
    broker.emplace("ethbroker");
    for (const devices::NetDeviceEntry& entry : Entries(count)) {
      if (!test::WaitFor([&] { return devices::LinkFinder().Find(entry).state == qxadc::kLinkReady; })) {
        throw std::runtime_error("a module is not linked");
      }
    }
  }

  static std::vector<devices::NetDeviceEntry> Entries(int count) {
    std::vector<devices::NetDeviceEntry> entries;
    for (int n = 0; n < count; ++n) {
      entries.push_back({.type = 19, .address = QString("127.237.%1.%2").arg(n / 200).arg(n % 200 + 1)});
    }
    return entries;
  }

  std::optional<test::Process> broker;

 private:
  static std::vector<test::RigModule> Modules(int count) {
    std::vector<test::RigModule> modules;
    for (const devices::NetDeviceEntry& entry : Entries(count)) {
      const int serial = static_cast<int>(modules.size()) + 1;
      modules.push_back(
          test::OnEthernet({.type = 19, .serial = serial, .rate_hz = 2'500, .bits = 32, .inputs = {test::Dc(0)}},
                           entry.address, R"("open": false)"));
    }
    return modules;
  }

  const test::Rig rig_;
};

const bench::SpeedTarget kMonitorTick("ethsetup: a tick of the monitor with 1024 entries, ms", 0.12, [] {
  const LinkedModules modules(10);
  const devices::WizardSettings settings{.count = 1024, .entries = LinkedModules::Entries(1024)};
  if (!devices::WriteWizardSettings(pathctl::ConfigPath(devices::kWizardSettingsName), settings)) {
    throw std::runtime_error("no settings");
  }
  CEthsetupDlg dialog{QStringList()};
  return 1000 * bench::Seconds([&] { dialog.Monitor(); });
});

const bench::SpeedTarget kBrokerLoad("ethbroker: sixteen linked modules, % of a core", 0.3,
                                     [] { return bench::SettledLoad(*LinkedModules(16).broker); });

const bench::SpeedTarget kBrokerMemory("ethbroker: sixteen linked modules, MB", 50,
                                       [] { return test::ResidentMegabytes(LinkedModules(16).broker->Id()); });

const bench::SpeedTarget kBrokerEnd("ethbroker: its end beside a dead address, s", 0.25, [] {
  LinkedModules modules(2);
  QElapsedTimer clock;
  clock.start();
  modules.broker->Signal(SIGTERM);
  if (modules.broker->WaitForExit() != 0) throw std::runtime_error("it has not ended in order");
  return clock.elapsed() / 1000.0;
});

}  // namespace
}  // namespace qelora::ethsetup
