#pragma once

#include <optional>

#include "generators/common/shocks/engine/series_law.h"
#include "generators/common/shocks/engine/series_results.h"
#include "support/shaker/pulses.h"
#include "support/shaker/stand.h"

namespace qelora::test {

/// A series of shocks on the stand, controlled by the table. It starts when it is first run.
template <typename Law, typename Profile>
struct SeriesRun {
  static constexpr double kRateHz = 25'000;

  explicit SeriesRun(const Profile& tested, const RigModule& module = StandardShaker())
      : stand(module),
        profile(tested),
        setup{.shaker = ShippedShaker(),
              .rows = {stand.Sensor(0, shaker::Role::kControl)},
              .report = [this](const shaker::SeriesProgress& progress) {
                if (progress.status.stage != results.status.stage) stage_began_s = stand.Now();
                results.Add(progress);
              }} {}

  Law& law() { return started ? *started : started.emplace(stand.Context(), setup, profile); }

  void For(double seconds) { stand.Run(law(), seconds); }
  bool Until(const std::function<bool()>& condition) { return stand.RunUntil(law(), condition, 150); }
  bool UntilStage(shaker::Stage stage) {
    return Until([&] { return results.status.stage == stage; });
  }
  bool UntilShocks(std::size_t count) {
    return Until([&] { return results.table.size() >= count; });
  }
  /// And for so long that whatever is still queued would be heard.
  bool UntilEnd() {
    const bool has_ended = Until([&] { return law().HasEnded(); });
    stand.Pass(4);
    return has_ended;
  }
  shaker::JournalEntry UntilAlarm(double seconds = 150) { return stand.RunUntilAlarm(law(), seconds); }

  /// The test is stopped in any stage, as by a sleep of the computer, or else by its button, where it has one. Whoever
  /// lets it go on has turned the amplifier up so many times. Returns when; empty when the test did not stop.
  std::optional<double> GoOnWithMoreGain(bool by_button, double times) {
    constexpr double kSleepS = 8;
    if (by_button) {
      law().TogglePause();
    } else {
      stand.RestartModules(kSleepS);
      stand.Pass(kSleepS);
      UntilAlarm(2);
    }
    if (law().IsRunning()) return std::nullopt;
    stand.Rewire(StandardShaker(10 * times));
    by_button ? law().TogglePause() : law().Resume();
    return stand.Now();
  }

  /// What the table has done, and the output, since the present stage began.
  std::vector<float> Table() const { return stand.InputBetween(0, stage_began_s, stand.Now()); }
  std::vector<float> Drive() const { return stand.OutputBetween(stage_began_s, stand.Now()); }

  ShakerStand stand;
  Profile profile;
  shaker::SeriesSetup setup;
  shaker::SeriesResults results;
  double stage_began_s = 0;
  std::optional<Law> started;
};

}  // namespace qelora::test
