#include <QElapsedTimer>
#include <stdexcept>

#include "support/instrument/hosted_program.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

constexpr double kMostPercent = 2;

/// Percent of a core that a meter takes at ten results a second, with its window shown, after one command. The noise
/// makes every reading, and the tuning of every block, a new one.
double Load(const QString& program, int code, double value) {
  const QString input = test::Sum({test::Sine(997.3, 1), test::Noise(0.05, 1)});
  const test::Rig rig({.type = 17, .inputs = {input, test::Sine(997.3, 2, 30)}});
  test::HostedProgram meter(program);
  meter.ShowUnit(true);
  meter.SetParam(code, value);
  const auto take_results = [&](int count) {
    for (int i = 0; i < count; ++i) {
      if (meter.NextResult().empty()) throw std::runtime_error("the meter gives no results");
    }
  };
  take_results(20);

  const double before_s = test::CpuSeconds(meter.ProcessId());
  QElapsedTimer clock;
  clock.start();
  take_results(50);
  return 100 * (test::CpuSeconds(meter.ProcessId()) - before_s) / (clock.elapsed() / 1000.0);
}

const bench::SpeedTarget kFrequency("freqgauge: % of a core", kMostPercent, [] { return Load("freqgauge", 1, 0); });
const bench::SpeedTarget kPhase("phasegauge: % of a core", kMostPercent, [] { return Load("phasegauge", 2, 0); });
const bench::SpeedTarget kSelective("selgauge: % of a core", kMostPercent, [] { return Load("selgauge", 1, 0); });
const bench::SpeedTarget kTemperature("tempgauge: % of a core", kMostPercent, [] { return Load("tempgauge", 1, 1); });
const bench::SpeedTarget kStrain("straingauge: % of a core", kMostPercent, [] { return Load("straingauge", 9, 1); });
const bench::SpeedTarget kEncoder("Encoder: % of a core", kMostPercent, [] { return Load("Encoder", 9, 1); });

}  // namespace
}  // namespace qelora
