#include <ctime>
#include <stdexcept>

#include "generators/common/control/templates.h"
#include "generators/common/window_settings.h"
#include "generators/sweepshake/project_file.h"
#include "generators/sweepshake/sweep_law.h"
#include "server/pathctl/suite_files.h"
#include "support/home.h"
#include "support/shaker/scenario/shaker_scenario.h"
#include "support/shaker/stand.h"
#include "support/speed_target.h"

namespace qelora::sweepshake {
namespace {

/// Of the real program at level, with the first example's three channels, at about 100 Hz.
double AtLevel(const std::function<double(qint64 process)>& measure) {
  const test::ShakerScenario scenario;
  auto project = std::get<Project>(ReadProject(shaker::TemplatePath("example_SWP_1.kwp")));
  project.bands = {{95}, {105}};
  const QString path = test::ScratchPath("bench.kwp");
  if (!WriteProject(path, project) || !shaker::WriteWindowSettings(pathctl::ConfigPath("sweepshake.cfg"), path, true)) {
    throw std::runtime_error("cannot write the profile");
  }
  test::RemoteWindow program("sweepshake");
  program.Press("Старт");
  if (!program.WaitForText("journal", "в безопасных пределах")) throw std::runtime_error("the level is not reached");
  return measure(program.process().Id());
}

const bench::SpeedTarget kSweepLoad("sweepshake: three channels at 100 Hz, % of a core", 6, [] {
  return AtLevel([](qint64 process) {
    constexpr std::chrono::seconds kMeasured{10};
    const double before_s = test::CpuSeconds(process);
    test::RunEventsFor(kMeasured);
    return 100 * (test::CpuSeconds(process) - before_s) / kMeasured.count();
  });
});

const bench::SpeedTarget kSweepMemory("sweepshake: three channels at 100 Hz, MB", 150,
                                      [] { return AtLevel(test::ResidentMegabytes); });

const bench::SpeedTarget kCycle("sweepshake: a cycle of 32 control channels at 5 Hz, ms", 15, [] {
  constexpr int kChannels = 32;
  constexpr int kCycles = 50;
  test::ShakerStand stand;
  SweepSetup setup{.shaker = test::ShippedShaker(), .strategy = shaker::Strategy::kMean, .profile = {{{5}, {5}}}};
  setup.rows.assign(kChannels, stand.Sensor(0, shaker::Role::kControl));
  SweepLaw law(stand.Context(), setup, [](const SweepProgress&) {});
  stand.Run(law, 3);
  std::clock_t spent = 0;
  for (int cycle = 0; cycle < kCycles; ++cycle) {
    const std::clock_t before = std::clock();
    law.Step();
    spent += std::clock() - before;
    stand.Pass(0.02);
  }
  if (!law.IsRunning()) throw std::runtime_error("the test has paused");
  return 1000.0 * static_cast<double>(spent) / CLOCKS_PER_SEC / kCycles;
});

}  // namespace
}  // namespace qelora::sweepshake
