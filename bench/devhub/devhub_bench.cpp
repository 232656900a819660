#include <stdexcept>

#include "devices/devhub/main_dialog.h"
#include "devices/devhub/model/devices_file.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/settled_load.h"
#include "support/speed_target.h"

namespace qelora::devhub {
namespace {

using namespace std::chrono_literals;

constexpr int kModules = 33;
constexpr int kInputs = 8;

/// A running server with 264 channels.
struct FullServer {
  static std::vector<test::RigModule> Modules() {
    std::vector<test::RigModule> modules;
    for (int serial = 1; serial <= kModules; ++serial) {
      modules.push_back({.serial = serial, .rate_hz = 1000, .inputs = QStringList(kInputs, test::Dc(0))});
    }
    return modules;
  }

  FullServer() {
    if (client.QuanChan() != kModules * kInputs) throw std::runtime_error("the list is not full");
  }

  const test::Rig rig{Modules()};
  test::Client client;
};

/// Its tree, which both views follow.
struct FullTree : FullServer {
  FullTree() {
    for (NodeRows* rows : {&tree.rows(), &list.rows()}) {
      QObject::connect(&nodes, &factory::added, rows, &NodeRows::OnObjectAdded);
      QObject::connect(&master, &crawler::crawled, rows, &NodeRows::FollowServer);
    }
    if (master.run(findings) != kModules * kInputs) throw std::runtime_error("the tree is not full");
  }

  factory nodes;
  crawler master{nodes};
  CDevicesTree tree;
  CDevicesList list;
  const crawler::Findings findings{{}, converter::ReadChannelList(client)};
};

const bench::SpeedTarget kIdleLoad("devhub: 264 channels, % of a core", 0.4, [] {
  const FullServer server;
  return bench::SettledLoad(test::Process("devhub"));
});

const bench::SpeedTarget kIdleMemory("devhub: 264 channels, MB", 60, [] {
  const FullServer server;
  const test::Process program("devhub");
  test::RunEventsFor(4s);
  return test::ResidentMegabytes(program.Id());
});

const bench::SpeedTarget kCrawl("devhub: a crawl of 264 channels on the window's thread, ms", 0.05, [] {
  FullTree full;
  return 1000 * bench::Seconds([&] { full.master.run(full.findings); });
});

const bench::SpeedTarget kSave("devhub: a save of 33 modules, ms", 6, [] {
  FullTree full;
  return 1000 * bench::Seconds([&] {
           if (!write_devices_cfg(test::ScratchPath("devices.cfg"), full.nodes, full.master.unsaved()))
             throw std::runtime_error("not saved");
         });
});

}  // namespace
}  // namespace qelora::devhub
