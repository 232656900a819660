#include <QElapsedTimer>
#include <QFile>
#include <algorithm>
#include <array>
#include <cmath>
#include <stdexcept>

#include "platform/folders.h"
#include "platform/registry.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/sensors/sensors.h"
#include "support/speed_target.h"

namespace qelora::mbbridge {
namespace {

constexpr int kGatewaySensors = 32;
constexpr int kGatewayRateHz = 2500;
constexpr int kMeasuredSeconds = 10;

qint64 BridgeProcess() {
  const test::SensorMapClient started;
  return test::ProcessesInHome("mbbridge").at(0);
}

double BridgeLoadPercent(test::Client& client) {
  const qint64 bridge = BridgeProcess();
  const double from_s = client.WaitSeconds(0, 1);
  const double used_before_s = test::CpuSeconds(bridge);
  const double to_s = client.WaitSeconds(0, kMeasuredSeconds);
  return 100 * (test::CpuSeconds(bridge) - used_before_s) / (to_s - from_s);
}

/// In an installation of its own, which has only these programs.
double SecondsToFirstSamples(const QStringList& programs) {
  const test::Home home;
  for (const QString& program : programs) QFile::link(platform::InstallFolder() + program, test::ScratchPath(program));
  platform::RegistryKey(platform::Hive::kLocalMachine).Write("InstallLocation", test::ScratchPath(""));
  const test::SensorRig rig({});
  QElapsedTimer timer;
  timer.start();
  test::Client().ReadNext(0, 1);
  return static_cast<double>(timer.nsecsElapsed()) / 1e9;
}

const bench::SpeedTarget kIdleLoad("mbbridge: no board or gateway, % of a core", 0.3, [] {
  const test::SensorRig rig({});
  test::Client client;
  return BridgeLoadPercent(client);
});

const bench::SpeedTarget kIdleMemory("mbbridge: no board or gateway, MB resident", 20, [] {
  const test::SensorRig rig({});
  test::Client client;
  client.WaitSeconds(0, 1);
  return test::ResidentMegabytes(BridgeProcess());
});

// The server hands out samples every 10 ms, so a smaller difference is none, and a few starts of each kind do not show
// it. Other load on the machine only makes a start slower.
const bench::SpeedTarget kStartDelay("mbbridge: delay of the server's first samples, ms", 8, [] {
  constexpr int kStarts = 30;
  std::array<double, kStarts> with_s;
  std::array<double, kStarts> without_s;
  for (int start = 0; start < kStarts; ++start) {
    with_s[start] = SecondsToFirstSamples({"acqserver", "qxhost", "mbbridge"});
    without_s[start] = SecondsToFirstSamples({"acqserver", "qxhost"});
  }
  const auto lower_quartile = [](std::array<double, kStarts>& starts_s) {
    std::ranges::nth_element(starts_s, starts_s.begin() + kStarts / 4);
    return starts_s[kStarts / 4];
  };
  return 1000 * (lower_quartile(with_s) - lower_quartile(without_s));
});

const bench::SpeedTarget kGatewayLoad("mbbridge: 32 sensors at 2500 Hz through a gateway, % of a core", 5, [] {
  test::GatewayPeer gateway(test::GatewayPeer::Role::kListens, kGatewaySensors, kGatewayRateHz);
  test::Client client;
  const test::SensorMapClient map;
  map->boards[map.WaitForRow(test::GatewayPeer::kSerial)].enabled = 1;
  if (!test::WaitFor([&] { return gateway.Ask("requests") != "0"; })) throw std::runtime_error("no connection");
  gateway.RestartProbes();
  const int last = client.WaitForChannel(QString("Gate (%1)").arg(kGatewaySensors + 1));

  const double percent = BridgeLoadPercent(client);
  // All but the first sensor count.
  for (int channel = last - kGatewaySensors + 2; channel <= last; ++channel) {
    const std::vector<float> counts =
        client.ReadAt(channel, client.CurrentTime(channel), kMeasuredSeconds * kGatewayRateHz);
    const auto breaks = [](float count, float next) { return next != std::fmod(count + 1, 32768.f); };
    if (std::ranges::adjacent_find(counts, breaks) != counts.end()) throw std::runtime_error("samples were lost");
  }
  return percent;
});

}  // namespace
}  // namespace qelora::mbbridge
