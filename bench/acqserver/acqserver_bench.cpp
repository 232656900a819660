#include <chrono>
#include <cmath>
#include <stdexcept>

#include "platform/window.h"
#include "qxadc/qxadc.h"
#include "server/acqserver/acquisition.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace {
thread_local int allocations = 0;
}

// Counts this thread's allocations, those of `new` and of Qt too.
extern "C" void* __libc_malloc(std::size_t size);
extern "C" void* malloc(std::size_t size) noexcept {
  ++allocations;
  return __libc_malloc(size);
}

namespace qelora::acqserver {
namespace {

constexpr int kModules = 33;
constexpr int kInputs = 8;

std::vector<test::RigModule> RampModules(double rate_hz) {
  std::vector<test::RigModule> modules;
  for (int serial = 1; serial <= kModules; ++serial) {
    modules.push_back({.serial = serial, .rate_hz = rate_hz, .inputs = QStringList(kInputs, test::Ramp())});
  }
  return modules;
}

/// Sample n of a ramp is the count n mod 32768, so a single sample shows whether any before it was lost or doubled.
void RequireUnbrokenRamps(test::Client& client) {
  for (int channel = 0; channel < kModules * kInputs; ++channel) {
    const std::int64_t end = client.CurrentSample(channel);
    float newest = 0;
    if (client.GetSamples(channel, 0, end, {&newest, 1}) != 0 ||
        std::lround(newest / client.MinLevel(channel)) != (end - 1) % 32768) {
      throw std::runtime_error("samples were lost");
    }
  }
}

double ServerLoadPercent(double rate_hz) {
  const std::vector<test::RigModule> modules = RampModules(rate_hz);
  const test::Rig rig(modules);
  // Else those that are told late begin later in their channels, too.
  for (const test::RigModule& module : modules) test::ShareStartSignal(module);
  test::Client client;
  const qint64 server = test::ProcessesInHome("acqserver").at(0);
  const double from_s = client.WaitSeconds(0, 1);
  const double used_before_s = test::CpuSeconds(server);
  const double to_s = client.WaitSeconds(0, 5);
  const double used_s = test::CpuSeconds(server) - used_before_s;
  RequireUnbrokenRamps(client);
  return 100 * used_s / (to_s - from_s);
}

const bench::SpeedTarget kUsualRate("acqserver: 264 channels at 25 kHz, % of a core", 5,
                                    [] { return ServerLoadPercent(25'000); });

const bench::SpeedTarget kHighRate("acqserver: 264 channels at 250 kHz with no sample lost, % of a core", 25,
                                   [] { return ServerLoadPercent(250'000); });

const bench::SpeedTarget kStart("acqserver: from its start until 264 channels at 250 kHz are listed, s", 1.2, [] {
  const test::Rig rig(RampModules(250'000));
  qxadc::DeviceInfoBlock block;
  if (!test::WaitFor([&] { return qxadc::QxGetDataExt(15, kModules - 1, &block) == qxadc::kOk; })) {
    throw std::runtime_error("the modules do not come");
  }
  const auto begin = std::chrono::steady_clock::now();
  test::Client client;
  if (!test::WaitFor([&] { return client.QuanChan() == kModules * kInputs; })) throw std::runtime_error("no list");
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
});

const bench::SpeedTarget kMemory("acqserver: 4 channels with full rings, MB resident", 40, [] {
  const test::Rig rig({.rate_hz = 250'000, .inputs = QStringList(4, test::Ramp())});
  test::Client client;
  client.WaitSeconds(0, 2);
  return test::ResidentMegabytes(test::ProcessesInHome("acqserver").at(0));
});

const bench::SpeedTarget kAllocations(
    "acqserver: allocations in 100 cycles with inputs, an output and a client", 0, [] {
      const test::Rig rig({{.inputs = {test::Ramp()}, .dac_outputs = 1},
                           {.serial = 2, .bits = 32, .inputs = {test::Ramp()}, .more_keys = R"("time_codes": {})"}});
      const auto state = SharedState::Open();
      const auto rings = platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {},
                                                      platform::NamedMapping::Room::kOnRequest);
      const platform::Window window("acqserver");
      AnnounceServer(*state, window.Id());
      ResetServerBlock(*state);
      DeviceWatcher watcher;
      Acquisition acquisition(*state, *rings, watcher);
      state->info().DacReq[0].ReqCount = 1;
      state->info().dac_requests_changed = ChangeFlag::kRequested;
      acquisition.Cycle();
      const test::Client client;
      acquisition.Cycle();

      const int before = allocations;
      for (int cycle = 0; cycle < 100; ++cycle) acquisition.Cycle();
      const int made = allocations - before;
      if (before == 0 || state->info().PhysChan[2].WrittenCount == 0) throw std::runtime_error("nothing was measured");
      return made;
    });

}  // namespace
}  // namespace qelora::acqserver
