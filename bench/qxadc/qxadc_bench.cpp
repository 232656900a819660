#include <chrono>
#include <stdexcept>
#include <thread>

#include "qxadc/qxadc.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora::qxadc {
namespace {

constexpr int kType = 15;
constexpr int kModules = 33;
constexpr double kRateHz = 250'000;

/// Seconds of signal that the slowest module has made.
double SignalSeconds() {
  double least_s = INFINITY;
  for (int dsp = 0; dsp < kModules; ++dsp) {
    DeviceInfoBlock block;
    if (QxGetDataExt(kType, dsp, &block) != kOk) throw std::runtime_error("a module does not answer");
    least_s = std::min(least_s, static_cast<double>(block.flag) / kRateHz);
  }
  return least_s;
}

const bench::SpeedTarget kRealTime("qxhost: 33 modules of 8 ramps at 250 kHz, processor time / signal time", 0.5, [] {
  const test::Rig rig(
      std::vector(kModules, test::RigModule{.rate_hz = kRateHz, .inputs = QStringList(8, test::Ramp())}));
  for (int dsp = 0; dsp < kModules; ++dsp) AdcStart(kType, dsp);
  std::this_thread::sleep_for(std::chrono::seconds(3));
  const double signal_s = SignalSeconds();
  return test::CpuSeconds(test::ProcessesInHome("qxhost").at(0)) / signal_s;
});

}  // namespace
}  // namespace qelora::qxadc
