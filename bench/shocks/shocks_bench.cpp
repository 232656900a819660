#include <QApplication>
#include <QElapsedTimer>
#include <stdexcept>

#include "generators/Shock/project_file.h"
#include "generators/Shock/report.h"
#include "generators/common/control/templates.h"
#include "server/pathctl/suite_files.h"
#include "support/processor_share.h"
#include "support/shaker/scenario/shaker_scenario.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

struct Cost {
  double percent;
  double megabytes;
};

/// Of the real program in its main stage, with the spectra shown.
Cost CostOfSeries(const QString& name, const QString& main_stage) {
  const test::ShakerScenario scenario;
  test::Client client;
  test::RemoteWindow program(name);
  program.Press("response");
  program.Press("Старт");
  if (!program.WaitForText("journal", main_stage, 1, std::chrono::seconds(90)) ||
      !program.WaitForText("fact_4", "ударов: 2")) {
    throw std::runtime_error("no shocks are counted");
  }
  const qint64 process = program.process().Id();
  return {bench::PercentOfACore(process, client), test::ResidentMegabytes(process)};
}

/// The longest pulses that can come at that rate, with three sensors.
const Cost& ShockCost() {
  static const Cost cost = [] {
    auto project = std::get<shock::Project>(shock::ReadProject(shaker::TemplatePath("example_SHK_1.shk")));
    project.profile = {.amplitude = 10, .duration_ms = 12.5, .shocks_per_minute = 120, .shock_count = 1000};
    project.profile.noise_duration_s = 20;
    if (!shock::WriteProject(pathctl::ConfigPath("example_SHK_1.shk"), project)) throw std::runtime_error("no profile");
    return CostOfSeries("Shock", "Начинается воспроизведение ударов");
  }();
  return cost;
}

const Cost& BurstCost() {
  static const Cost cost = CostOfSeries("shockburst", "Проводятся виброиспытания");
  return cost;
}

const bench::SpeedTarget kShockLoad("Shock: 120 shocks a minute, % of a core", 5, [] { return ShockCost().percent; });
const bench::SpeedTarget kShockMemory("Shock: 120 shocks a minute, MB", 150, [] { return ShockCost().megabytes; });
const bench::SpeedTarget kBurstLoad("shockburst: a burst a second, % of a core", 5, [] { return BurstCost().percent; });
const bench::SpeedTarget kBurstMemory("shockburst: a burst a second, MB", 150, [] { return BurstCost().megabytes; });

const bench::SpeedTarget kListRow("Shock: adding a row to 99,999 and painting, ms", 5, [] {
  constexpr int kAdded = 50;
  shaker::Series series{};
  series.results.table.assign(shaker::kMostShocks - kAdded, {10, {312, 7.3f}, 10, 1'700'000'000});
  shaker::ShockList list(shock::ListStyle(), series, nullptr);
  list.Reload(series);
  list.show();
  QApplication::processEvents();
  QElapsedTimer clock;
  clock.start();
  for (int row = 0; row < kAdded; ++row) {
    series.results.table.push_back(series.results.table.back());
    list.ShowNewRows();
    list.repaint();
    QApplication::processEvents();
  }
  return static_cast<double>(clock.nsecsElapsed()) / 1e6 / kAdded;
});

}  // namespace
}  // namespace qelora
