#include "support/speed_target.h"

#include <QApplication>
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>
#include <sstream>

#include "support/home.h"

namespace qelora::bench {
namespace {

constexpr int kRounds = 15;
constexpr std::chrono::milliseconds kShortestRound{10};
constexpr double kNever = std::numeric_limits<double>::infinity();

double SecondsInOneRound(const std::function<void()>& work) {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point start = Clock::now();
  int calls = 0;
  do {
    work();
    benchmark::ClobberMemory();
    ++calls;
  } while (Clock::now() - start < kShortestRound);
  return std::chrono::duration<double>(Clock::now() - start).count() / calls;
}

/// Prints one line for each target in place of the library's table.
class VerdictReporter : public benchmark::BenchmarkReporter {
 public:
  bool AllHeld() const { return all_held_; }

 private:
  bool ReportContext(const Context&) override { return true; }

  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      const double measured = run.counters.at("measured");
      const double bound = run.counters.at("bound");
      const bool held = measured <= bound;
      all_held_ = all_held_ && held;
      std::printf("%-84s %9.3g  bound %-7.3g %s\n", run.run_name.function_name.c_str(), measured, bound,
                  held ? "held" : "MISSED");
      std::fflush(stdout);
    }
  }

  bool all_held_ = true;
};

}  // namespace

SpeedTarget::SpeedTarget(const char* name, double bound, std::function<double()> measure) {
  benchmark::RegisterBenchmark(name, [=](benchmark::State& state) {
    const test::Home home;
    state.counters["bound"] = bound;
    state.counters["measured"] = kNever;
    while (state.KeepRunning()) {
      try {
        state.counters["measured"] = measure();
      } catch (const std::exception& error) {
        std::fprintf(stderr, "%s: %s\n", name, error.what());
      }
    }
  })->Iterations(1);
}

double Seconds(const std::function<void()>& work) {
  double best = kNever;
  for (int round = 0; round < kRounds; ++round) best = std::min(best, SecondsInOneRound(work));
  return best;
}

double Ratio(const std::function<void()>& work, const std::function<void()>& baseline) {
  double best_work = kNever;
  double best_baseline = kNever;
  for (int round = 0; round < kRounds; ++round) {
    best_work = std::min(best_work, SecondsInOneRound(work));
    best_baseline = std::min(best_baseline, SecondsInOneRound(baseline));
  }
  return best_work / best_baseline;
}

}  // namespace qelora::bench

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  qelora::test::UseOffscreenDisplay();
  const QApplication application(argc, argv);
  qelora::bench::VerdictReporter reporter;
  std::ostringstream ignored;  // A filter that matches nothing in this program is no error.
  reporter.SetErrorStream(&ignored);
  benchmark::RunSpecifiedBenchmarks(&reporter);
  return reporter.AllHeld() ? 0 : 1;
}
