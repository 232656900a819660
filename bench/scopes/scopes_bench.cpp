#include <QElapsedTimer>
#include <stdexcept>
#include <utility>

#include "graphs/common/report_writer.h"
#include "graphs/multiscope/result_table.h"
#include "graphs/xyzscope/settings.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/process.h"
#include "support/processor_share.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora::graphs {
namespace {

/// Every page of the rings has been read once by then.
constexpr double kRingLapS = 10;

test::RigModule EightNoisyTones() {
  test::RigModule module;
  for (int input = 0; input < 8; ++input) {
    module.inputs << test::Sum({test::Sine(997.3, 0.8, -90 * input), test::Noise(0.01, input)});
  }
  return module;
}

/// With its window shown, after these commands. `check` throws when the program is not doing its work.
double HostedLoad(const QString& name, std::initializer_list<std::pair<int, double>> commands,
                  void (*check)(test::HostedProgram&, test::Client&)) {
  const test::Rig rig(EightNoisyTones());
  test::Client client;
  test::HostedProgram program(name);
  program.ShowUnit(true);
  for (const auto& [code, value] : commands) program.SetParam(code, value);
  client.WaitSeconds(0, kRingLapS);
  const double percent = bench::PercentOfACore(program.ProcessId(), client);
  check(program, client);
  return percent;
}

double LoadOfEightTraces() {
  return HostedLoad("multiscope", {{3, 7}, {2, 0}, {5, 5}}, [](test::HostedProgram& scope, test::Client& client) {
    const auto trace = [&](int window) {
      scope.SetParam(8, window);
      return scope.NextResult();
    };
    const std::vector<float> last = trace(7);
    if (last.size() != 125'000 || last == trace(6)) throw std::runtime_error("not eight long traces");
    client.WaitSeconds(0, 0.3);
    if (last == trace(7)) throw std::runtime_error("the traces stand still");
  });
}

double LoadOfLongFigure() {
  const test::Rig rig(EightNoisyTones());
  test::Client client;
  const test::Process program("xyzscope");
  test::Panel panel;
  const bool is_set = panel.Attach(program.Id()) && panel.Edit<xyzscope::Settings>([](xyzscope::Settings& s) {
    s.interval_s = 5;
    s.update_index = 0;
    std::ranges::fill(s.ranges, xyzscope::AxisRange{-1000, 2000});
  });
  if (!is_set) throw std::runtime_error("the program takes no settings");
  client.WaitSeconds(0, kRingLapS);
  return bench::PercentOfACore(program.Id(), client);
}

double WithDefaults(const QString& name, double (*measure)(qint64, test::Client&)) {
  const test::Rig rig(EightNoisyTones());
  test::Client client;
  const test::Process program(name);
  client.WaitSeconds(0, 3);
  return measure(program.Id(), client);
}

double DefaultLoad(qint64 process, test::Client& client) {
  return bench::PercentOfACore(process, client);
}

double DefaultMemory(qint64 process, test::Client&) {
  return test::ResidentMegabytes(process);
}

double MillisecondsToRecord() {
  const std::vector<float> noise = test::GaussianNoise(125'000);
  const Sweep sweep{.rate_hz = 25'000, .traces = std::vector(8, Trace{.samples = {noise.begin(), noise.end()}})};
  ReportWriter writer(multiscope::kTableStyle, [](const QString&) { throw std::runtime_error("no file"); });
  QElapsedTimer clock;
  clock.start();
  writer.Write(sweep);
  const double held_ms = clock.nsecsElapsed() / 1e6;
  writer.Finish();
  return held_ms;
}

const bench::SpeedTarget kEightTraces("multiscope: 8 × 125,000 points ten times a second, % of a core", 8,
                                      LoadOfEightTraces);
const bench::SpeedTarget kLongFigure("xyzscope: 125,000 points ten times a second, % of a core", 20, LoadOfLongFigure);
const bench::SpeedTarget kMarks("torsionscope: 1000 marks a second with phase B, % of a core", 3, [] {
  return HostedLoad("torsionscope", {{1, 1}, {3, 1}, {11, 1}, {9, 1}}, [](test::HostedProgram& meter, test::Client&) {
    meter.DropResults();
    if (meter.NextResult().at(0) < 10) throw std::runtime_error("the marks are not counted");
  });
});
const bench::SpeedTarget kMultiLoad("multiscope: defaults, % of a core", 2,
                                    [] { return WithDefaults("multiscope", DefaultLoad); });
const bench::SpeedTarget kMultiMemory("multiscope: defaults, MB resident", 80,
                                      [] { return WithDefaults("multiscope", DefaultMemory); });
const bench::SpeedTarget kXyzLoad("xyzscope: defaults, % of a core", 1.5,
                                  [] { return WithDefaults("xyzscope", DefaultLoad); });
const bench::SpeedTarget kXyzMemory("xyzscope: defaults, MB resident", 80,
                                    [] { return WithDefaults("xyzscope", DefaultMemory); });
const bench::SpeedTarget kRecording("multiscope: recording 8 × 125,000 values, ms of the window", 0.6,
                                    MillisecondsToRecord);

}  // namespace
}  // namespace qelora::graphs
