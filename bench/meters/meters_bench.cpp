#include <QElapsedTimer>
#include <cstdio>
#include <stdexcept>

#include "support/devices/devices.h"
#include "support/instrument/hosted_program.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

constexpr double kMostPercent = 2;
constexpr int kWarmUpSeconds = 2;
constexpr int kMeasuredSeconds = 5;
/// The dial's needle takes 2.7 s from rest to the end of its scale, at fifty pictures a second.
constexpr int kSweepSeconds = 4;
/// At 25 kHz.
constexpr int kRingLapSeconds = 10;

/// Percent of a core that a running meter takes over so many results of this kind.
double LoadOver(test::HostedProgram& meter, int results, int kind = 0) {
  const double before_s = test::CpuSeconds(meter.ProcessId());
  QElapsedTimer clock;
  clock.start();
  for (int i = 0; i < results; ++i) {
    if (meter.NextResult(kind).empty()) throw std::runtime_error("the meter gives no results");
  }
  return 100 * (test::CpuSeconds(meter.ProcessId()) - before_s) / (clock.elapsed() / 1000.0);
}

/// Percent of a core that a meter takes at its fastest, with its window shown, after one command. The noise
/// makes every reading, and the tuning of every block, a new one.
double Load(const QString& program, int code, double value, int results_per_second = 10,
            int warm_up_s = kWarmUpSeconds) {
  const QString input = test::Sum({test::Sine(997.3, 1), test::Noise(0.05, 1)});
  const test::Rig rig({.type = 17, .inputs = {input, test::Sine(997.3, 2, 30)}});
  test::HostedProgram meter(program);
  meter.ShowUnit(true);
  meter.SetParam(code, value);
  LoadOver(meter, warm_up_s * results_per_second);
  return LoadOver(meter, kMeasuredSeconds * results_per_second);
}

/// Every module has eight sensors, each with a noisy vibration of 100 Hz.
double VibrationLoad(int modules, int channels) {
  constexpr int kInputs = 8;
  std::vector<test::RigModule> rig_modules;
  for (int serial = 1; serial <= modules; ++serial) {
    const QString input = test::Sum({test::Sine(100, 1), test::Noise(0.05, 1)});
    rig_modules.push_back({.serial = serial, .inputs = QStringList(kInputs, input)});
  }
  const test::Rig rig(rig_modules);
  for (int serial = 1; serial <= modules; ++serial) test::SaveSensors(kInputs, "g", 1, serial);
  test::HostedProgram meter("vibgauge");
  meter.ShowUnit(true);
  meter.SetParam(-1, channels);
  for (int channel = 0; channel < channels; ++channel) {
    meter.SetParam(-2, channel);
    meter.SetParam(0, channel);
    meter.SetParam(7, 2);
  }
  const auto load_over = [&](int seconds) { return LoadOver(meter, 10 * seconds, channels - 1); };
  load_over(kWarmUpSeconds);
  if (channels > 1) {
    // A process pays once for each page of the rings that it reads. Under a hypervisor that keeps shadow page tables
    // this is some 20 microseconds, even when the pages were mapped beforehand.
    std::printf("vibgauge: %.1f %% of a core during the first lap of the rings\n",
                load_over(kRingLapSeconds - kWarmUpSeconds));
    load_over(kWarmUpSeconds);
  }
  const double percent = load_over(kMeasuredSeconds);
  for (int channel = 0; channel < channels; ++channel) {
    if (!meter.WaitForValue(1.15, 0.15, channel)) throw std::runtime_error("a channel is not measured");
  }
  return percent;
}

const bench::SpeedTarget kFrequency("freqgauge: % of a core", kMostPercent, [] { return Load("freqgauge", 1, 0); });
const bench::SpeedTarget kPhase("phasegauge: % of a core", kMostPercent, [] { return Load("phasegauge", 2, 0); });
const bench::SpeedTarget kSelective("selgauge: % of a core", kMostPercent, [] { return Load("selgauge", 1, 0); });
const bench::SpeedTarget kTemperature("tempgauge: % of a core", kMostPercent, [] { return Load("tempgauge", 1, 1); });
const bench::SpeedTarget kStrain("straingauge: % of a core", kMostPercent, [] { return Load("straingauge", 9, 1); });
const bench::SpeedTarget kEncoder("Encoder: % of a core", kMostPercent, [] { return Load("Encoder", 9, 1); });
const bench::SpeedTarget kDc("dcgauge: % of a core", kMostPercent, [] { return Load("dcgauge", 1, 0); });
const bench::SpeedTarget kRpm("rpmgauge: % of a core", kMostPercent,
                              [] { return Load("rpmgauge", 9, 1, 1, kSweepSeconds); });
const bench::SpeedTarget kVibration("vibgauge: % of a core", kMostPercent, [] { return VibrationLoad(1, 1); });
const bench::SpeedTarget kManyVibrations("vibgauge: 264 channels at 25 kHz, % of a core", 20,
                                         [] { return VibrationLoad(33, 264); });

}  // namespace
}  // namespace qelora
