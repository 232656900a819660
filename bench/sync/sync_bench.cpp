#include <random>
#include <stdexcept>

#include "support/client/client.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/settled_load.h"
#include "support/speed_target.h"
#include "sync/Synchronization/source.h"
#include "sync/Synchronization/wander_page.h"

namespace qelora::synchronization {
namespace {

using namespace std::chrono_literals;

using bench::SettledLoad;

double EightReceiversLoad() {
  std::vector<test::RigModule> modules;
  for (int serial = 1; serial <= 8; ++serial) {
    modules.push_back({.serial = serial, .inputs = {test::Dc(0)}, .more_keys = R"("gps": {"glonass": 6})"});
  }
  const test::Rig rig(modules);
  return SettledLoad(test::Process("Synchronization"));
}

/// Percent of a core for one more fix each second, which scatters by 2 m as all before it.
double FullWanderLoad() {
  std::mt19937 random(1);
  std::normal_distribution scatter_deg(0.0, 2e-5);
  Wander wander;
  const auto add_fix = [&] {
    wander.Add({55 + scatter_deg(random), 37 + scatter_deg(random), 200}, CoordSystem::kWgs84);
  };
  for (int fix = 0; fix < Wander::kMostPoints; ++fix) add_fix();
  WanderPage page;
  page.resize(560, 180);
  page.show();
  return 100 * bench::Seconds([&] {
           add_fix();
           page.Follow(wander);
           page.grab();
         });
}

/// Gives `measure` a running clockview whose server has 271 channels.
double WithFullList(double (*measure)(const test::Process&)) {
  std::vector<test::RigModule> modules;
  for (int serial = 1; serial <= 8; ++serial) {
    modules.push_back({.serial = serial, .rate_hz = 1000, .inputs = QStringList(serial < 8 ? 32 : 16, test::Dc(0))});
  }
  const test::Rig rig(modules);
  test::Client client;
  dataport::CDataportCtrl publisher;
  publisher.ConnectVrtCh(271 - client.QuanChan());
  if (!test::WaitFor([&] { return client.QuanChan() == 271; })) throw std::runtime_error("the list is not full");
  return measure(test::Process("clockview"));
}

const bench::SpeedTarget kReceivers("Synchronization: eight receivers, % of a core", 2, EightReceiversLoad);

const bench::SpeedTarget kWander("Synchronization: eight receivers and 86,400 wander points, % of a core", 3,
                                 [] { return EightReceiversLoad() + FullWanderLoad(); });

const bench::SpeedTarget kScan("Synchronization: the scan of 2,680 addresses, s", 0.03, [] {
  const test::Rig rig({.inputs = {test::Dc(0)}, .more_keys = R"("gps": {})"});
  return bench::Seconds([] { DiscoverSources(); });
});

const bench::SpeedTarget kClocksLoad("clockview: 271 channels, % of a core", 1.5,
                                     [] { return WithFullList(SettledLoad); });

const bench::SpeedTarget kClocksMemory("clockview: 271 channels, MB", 50, [] {
  return WithFullList([](const test::Process& program) {
    test::RunEventsFor(3s);
    return test::ResidentMegabytes(program.Id());
  });
});

}  // namespace
}  // namespace qelora::synchronization
