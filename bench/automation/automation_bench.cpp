#include <QApplication>
#include <QElapsedTimer>
#include <stdexcept>

#include "automation/Filtration/main_dialog.h"
#include "dsp/statistics.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

constexpr double kMostPercent = 1.2;
constexpr double kMostMegabytes = 80;
/// Over a lap of the rings, whose pages a process pays for once.
constexpr double kWarmUpSeconds = 11;
constexpr double kMeasuredSeconds = 5;

struct Cost {
  double percent;
  double megabytes;
};

test::RigModule NoisyMains() {
  return {.bits = 32, .inputs = {test::Sum({test::Sine(50.1, 1), test::Noise(0.05, 1)})}, .dac_outputs = 1};
}

/// What a program takes with its window shown, once `set_up` has given it its work.
Cost CostOf(const QString& name, const std::function<void(test::HostedProgram&)>& set_up,
            const test::RigModule& module = NoisyMains()) {
  const test::Rig rig(module);
  test::Client client;
  test::HostedProgram program(name);
  program.ShowUnit(true);
  set_up(program);
  client.WaitSeconds(0, kWarmUpSeconds);
  const double before_s = test::CpuSeconds(program.ProcessId());
  QElapsedTimer clock;
  clock.start();
  const double end_s = client.WaitSeconds(0, kMeasuredSeconds);
  const Cost cost{100 * (test::CpuSeconds(program.ProcessId()) - before_s) / (clock.elapsed() / 1000.0),
                  test::ResidentMegabytes(program.ProcessId())};
  // The last channel is the program's last output.
  if (!dsp::AllFinite(client.ReadAt(client.QuanChan() - 1, end_s, 25'000))) throw std::runtime_error("blocks are lost");
  return cost;
}

void FillWithChains(filtration::Settings& settings, int count) {
  settings.filter_count = count;
  for (filtration::FilterRecord& record : settings.filters) {
    record.stages = {.mode = filtration::Mode::kIntegration,
                     .low_pass_on = 1,
                     .low_pass_hz = 5000,
                     .high_pass_on = 1,
                     .high_pass_hz = 600,
                     .weighting_on = 1,
                     .weighting_kind = dsp::WeightingKind::kA,
                     .octave_on = 1,
                     .octave_fraction = dsp::OctaveFraction::kThirdOctave};
  }
}

Cost FiltrationCost(int count, const test::RigModule& module = NoisyMains()) {
  const auto set_up = [count](test::HostedProgram& program) {
    test::Panel panel;
    if (!panel.Attach(program.ProcessId()) ||
        !panel.Edit<filtration::Settings>([count](filtration::Settings& s) { FillWithChains(s, count); })) {
      throw std::runtime_error("the filters are not taken");
    }
  };
  return CostOf("Filtration", set_up, module);
}

Cost ChanmathCost() {
  return CostOf("chanmath", [](test::HostedProgram& program) { program.SetParam(2, 7); });
}

Cost RegulatorCost() {
  return CostOf("Regulator", [](test::HostedProgram& program) {
    for (const auto& [code, value] : {std::pair(17, 1000), {13, 1}, {22, 30}, {255, 0}}) program.SetParam(code, value);
  });
}

double EditMilliseconds() {
  const test::Rig rig(NoisyMains());
  test::RunningDialog<filtration::MainDialog> window;
  window.Edit([](filtration::Settings& s) { FillWithChains(s, filtration::kMostFilters); });
  return 1000 * bench::Seconds([&] {
           window.Edit([](filtration::Settings& s) { s.filters[0].stages.low_pass_hz += 1; });
           QApplication::processEvents();
         });
}

const bench::SpeedTarget kHundredChains("Filtration: 100 chains at 25 kHz, % of a core", 20,
                                        [] { return FiltrationCost(100).percent; });
const bench::SpeedTarget kSilentChains("Filtration: 100 chains on the silence after a tone, % of a core", 20, [] {
  return FiltrationCost(100, {.bits = 32, .inputs = {test::Gated(test::Sine(1000, 1), 0, 4)}}).percent;
});
const bench::SpeedTarget kEdit("Filtration: an edit among 100 chains with its preview, ms", 8, EditMilliseconds);
const bench::SpeedTarget kOneChain("Filtration: one chain, % of a core", kMostPercent,
                                   [] { return FiltrationCost(1).percent; });
const bench::SpeedTarget kOneChainMemory("Filtration: one chain, MB", kMostMegabytes,
                                         [] { return FiltrationCost(1).megabytes; });
const bench::SpeedTarget kArithmetic("chanmath: % of a core", kMostPercent, [] { return ChanmathCost().percent; });
const bench::SpeedTarget kArithmeticMemory("chanmath: MB", kMostMegabytes, [] { return ChanmathCost().megabytes; });
const bench::SpeedTarget kRegulation("Regulator: % of a core", kMostPercent, [] { return RegulatorCost().percent; });
const bench::SpeedTarget kRegulationMemory("Regulator: MB", kMostMegabytes, [] { return RegulatorCost().megabytes; });
const bench::SpeedTarget kNotch("mainsnotch: the longest averaging, % of a core", 5, [] {
  return CostOf("mainsnotch", [](test::HostedProgram& program) { program.SetParam(2, 6); }).percent;
});

}  // namespace
}  // namespace qelora
