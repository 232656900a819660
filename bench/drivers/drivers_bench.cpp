#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <thread>

#include "qxadc/qxadc.h"
#include "support/process.h"
#include "support/speed_target.h"
#include "support/wire.h"

namespace qelora::qxadc {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int kTezo = 14;
constexpr int kInputs = 8;

constexpr char kLirraKind[] = R"("kind": 2)";

test::RigModule BareLirra() {
  return {.type = kTezo,
          .rate_hz = 250'000,
          .inputs = QStringList(kInputs, test::Ramp()),
          .dac_outputs = 1,
          .dac_rate_hz = 500'000};
}

test::RigModule Lirra() {
  return test::OnUsb(BareLirra(), kLirraKind);
}

void Require(bool condition, const char* failure) {
  if (!condition) throw std::runtime_error(failure);
}

/// The host's share of a core while `watch` is called again and again.
double HostShare(Clock::duration time, const std::function<void()>& watch) {
  const qint64 host = test::ProcessesInHome("qxhost").at(0);
  const double before_s = test::CpuSeconds(host);
  const Clock::time_point begin = Clock::now();
  for (; Clock::now() < begin + time; std::this_thread::sleep_for(20ms)) watch();
  return (test::CpuSeconds(host) - before_s) / std::chrono::duration<double>(Clock::now() - begin).count();
}

/// Of a minute of both streams, in which no sample may be lost.
double StreamingShare(const test::RigModule& lirra, int dsp) {
  const test::Rig rig(lirra);
  std::int16_t* ring = nullptr;
  int words = 0;
  Require(
      QxGetBufferADC(kTezo, dsp, &ring, &words) == kOk && AdcStartDac(kTezo, dsp) == kOk && AdcStart(kTezo, dsp) == kOk,
      "the module does not start");
  std::int64_t read = 0;
  const double share = HostShare(60s, [&] {
    DeviceInfoBlock block;
    Require(QxGetDataExt(kTezo, dsp, &block) == kOk && block.adc_running && block.dac_running, "a stream has ended");
    for (; read % words != block.adc_position; ++read)
      Require(ring[read % words] == read / kInputs % 32768, "a block was lost");
  });
  Require(read > std::int64_t{59} * 250'000 * kInputs, "the stream is behind");
  return share;
}

const bench::SpeedTarget kStreaming(
    "qxhost: USB Lirra, 8 ramps at 250 kHz and a DAC for a minute without loss, share of a core", 0.06,
    [] { return StreamingShare(Lirra(), 0); });

const bench::SpeedTarget kIdle("qxhost: an idle USB module, share of a core", 0.01, [] {
  const test::Rig rig(Lirra());
  Require(QxOpen(kTezo, 0) == kOk, "the module is absent");
  return HostShare(5s, [] {});
});

const bench::SpeedTarget kRoundTrip("QxADC: a raw command to a USB module and its reply, median in ms", 3, [] {
  const test::Rig rig(Lirra());
  std::vector<double> times_ms(301);
  for (double& time_ms : times_ms) {
    CardCommand command = MakeGetClockCommand();
    int size = sizeof command;
    const Clock::time_point begin = Clock::now();
    Require(QxSendCommand(kTezo, 0, &command, &size) == kOk && QxReceiveCommand(kTezo, 0, &command, &size) == kOk,
            "the command failed");
    time_ms = std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
  }
  std::ranges::sort(times_ms);
  return times_ms[times_ms.size() / 2];
});

const bench::SpeedTarget kStreamingOverEthernet(
    "qxhost: Ethernet Lirra, 8 ramps at 250 kHz and a DAC for a minute without loss, share of a core", 0.15,
    [] { return StreamingShare(test::OnEthernet(BareLirra(), test::OwnAddress(), kLirraKind), 67); });

const bench::SpeedTarget kIdleLinks("qxhost: sixteen idle Ethernet links, share of a core", 0.02, [] {
  std::vector<test::RigModule> modules;
  for (int n = 0; n < 16; ++n) {
    const QString keys =
        QString(R"("bus": "ethernet", "address": "%1", "port": %2)").arg(test::OwnAddress()).arg(test::kModulePort + n);
    modules.push_back(test::OnBus(BareLirra(), keys, kLirraKind));
  }
  const test::Rig rig(modules);
  for (int n = 0; n < 16; ++n) Require(QxOpen(kTezo, 67 + n) == kOk, "a module is absent");
  return HostShare(5s, [] {});
});

const bench::SpeedTarget kLinkStates("QxADC: 65,536 calls of QxnetGetReadyExt, in ms", 7.5, [] {
  const test::Rig rig(test::OnEthernet(BareLirra(), test::OwnAddress(), kLirraKind));
  Require(QxnetGetReady(kTezo, 67) == kLinkReady, "the link is down");
  return 1000 * bench::Seconds([] {
           char address[16];
           int port = 0;
           for (int call = 0; call < 65'536; ++call) QxnetGetReadyExt(kTezo, 67 + call % 64, address, &port);
         });
});

}  // namespace
}  // namespace qelora::qxadc
