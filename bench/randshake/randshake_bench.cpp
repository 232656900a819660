#include <QElapsedTimer>
#include <ctime>
#include <stdexcept>

#include "generators/randshake/tests/random_stand.h"
#include "support/home.h"
#include "support/shaker/scenario/shaker_scenario.h"
#include "support/speed_target.h"

namespace qelora::randshake {
namespace {

/// Of the real program at level, with the first example's three channels.
double AtLevel(const std::function<double(qint64 process)>& measure) {
  const test::ShakerScenario scenario;
  test::RemoteWindow program("randshake");
  program.Press("Старт");
  if (!program.WaitForText("journal", "Режим установлен")) throw std::runtime_error("the level is not reached");
  return measure(program.process().Id());
}

const bench::SpeedTarget kRandomLoad("randshake: three channels and four analysers, % of a core", 8, [] {
  return AtLevel([](qint64 program) {
    constexpr std::chrono::seconds kMeasured{10};
    const QList<qint64> processes = test::ProcessesInHome("narrowspec") << program;
    double spent_s = 0;
    for (const qint64 process : processes) spent_s -= test::CpuSeconds(process);
    test::RunEventsFor(kMeasured);
    for (const qint64 process : processes) spent_s += test::CpuSeconds(process);
    return 100 * spent_s / kMeasured.count();
  });
});

const bench::SpeedTarget kRandomMemory("randshake: three channels, MB", 150,
                                       [] { return AtLevel(test::ResidentMegabytes); });

const bench::SpeedTarget kChannelDialog("randshake: until the channel dialog is shown, ms", 32, [] {
  const test::ShakerScenario scenario;
  test::RemoteWindow program("randshake");
  if (!program.WaitForText("journal", "загружен")) throw std::runtime_error("the example is not loaded");
  test::RunEventsFor(std::chrono::seconds(2));  // The start of the program and its analysers is not measured.
  QElapsedTimer timer;
  timer.start();
  program.Press("control");
  if (!program.WaitForText("channels", "Стол")) throw std::runtime_error("the dialog is not shown");
  return static_cast<double>(timer.elapsed());
});

const bench::SpeedTarget kRandomCycle("randshake: a cycle of 32 control channels and 16,384 lines, ms", 15, [] {
  constexpr int kChannels = 32;
  constexpr int kLines = 16'384;
  constexpr int kCycles = 10;
  test::ShakerStand stand;
  StandSpectra spectra(stand, kLines, 0.2);
  RandomSetup setup{.shaker = test::ShippedShaker(),
                    .strategy = shaker::Strategy::kMean,
                    .profile = FlatProfile({{1000, 100, false}}, kLines)};
  setup.rows.assign(kChannels, stand.Sensor(0, shaker::Role::kControl));
  RandomLaw law(stand.Context(), setup, spectra, [](const RandomProgress&) {});
  stand.Run(law, 20);
  std::clock_t spent = 0;
  for (int step = 0; step < 50 * kCycles; ++step) {
    // The analysers' work is not the cycle's.
    for (const shaker::ChannelId channel : {stand.Echo(), setup.rows[0].id}) spectra.Newest(channel);
    const std::clock_t before = std::clock();
    law.Step();
    spent += std::clock() - before;
    stand.Pass(0.02);
  }
  if (!law.IsRunning() || stand.CountInJournal("1-й этап") == 0) throw std::runtime_error("the test is not at level");
  return 1000.0 * static_cast<double>(spent) / CLOCKS_PER_SEC / kCycles;
});

}  // namespace
}  // namespace qelora::randshake
