#include <stdexcept>

#include "analysis/eventtrigger/remote.h"
#include "analysis/modalscope/resonances.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

double LoadOf(qint64 process, test::Client& client) {
  const double from_s = client.WaitSeconds(0, 2);
  const double used_before_s = test::CpuSeconds(process);
  const double to_s = client.WaitSeconds(0, 5);
  return 100 * (test::CpuSeconds(process) - used_before_s) / (to_s - from_s);
}

/// On noise, with the window shown.
double LoadWithDefaults(const char* name, double rate_hz) {
  const test::Rig rig({.rate_hz = rate_hz, .inputs = {test::Noise(1, 7)}});
  test::Client client;
  const test::Process program(name);
  return LoadOf(program.Id(), client);
}

/// Every burst is found unless blocks are lost: the ring holds only a quarter of a second.
double LoadOfFastVector() {
  using namespace eventtrigger;
  constexpr double kPeriodSeconds = 0.1;
  const QString input =
      test::Sum({test::Sine(100'000, 0.1), test::Gated(test::Sine(100'000, 1), 0, 0.001, kPeriodSeconds)});
  const test::Rig rig({.rate_hz = 1e6, .inputs = {input, input, input}});
  test::Client client;
  test::HostedProgram program("eventtrigger");
  program.ShowUnit(true);
  for (const auto& [code, value] : {std::pair{kComponents, 3}, {kChannelY, 1}, {kChannelZ, 2}, {kApply, 0}}) {
    program.SetParam(code, value);
  }
  if (client.Frequency(0) != 1e6f || !program.WaitForValue(3, 0, kComponentsInUse) ||
      !program.WaitForValue(1, 0, kEventState)) {
    throw std::runtime_error("no vector at 1 MHz");
  }

  int events = 0;
  QObject::connect(&program, &unit::UnitHost::ResultReceived,
                   [&](const unit::UnitResult& result) { events += result.kind == kEventState && result.values[0]; });
  const double from_s = client.CurrentTime(0);
  const double percent = LoadOf(program.ProcessId(), client);
  if (events + 2 < (client.CurrentTime(0) - from_s) / kPeriodSeconds) throw std::runtime_error("blocks were lost");
  return percent;
}

double MemoryAfterManyEvents() {
  using namespace eventtrigger;
  const test::Rig rig(
      {.rate_hz = 250'000,
       .inputs = {test::Sum({test::Sine(25'000, 0.1), test::Gated(test::Sine(25'000, 1), 0, 0.002, 0.01)})}});
  test::HostedProgram program("eventtrigger");
  program.ShowUnit(true);
  for (const Code code : {kSaveEvents, kKeepLog, kApply}) program.SetParam(code, 1);
  for (int event = 0; event < 1000; ++event) {
    if (!program.WaitForValue(1, 0, kEventState)) throw std::runtime_error("no event");
  }
  return test::ResidentMegabytes(program.ProcessId());
}

/// Noise has 15 peaks in each channel, and with no floor each fit runs to the end.
double SecondsForAnAnalysis() {
  const std::vector<float> noise = test::GaussianNoise(125'000);
  const modalscope::AnalysisRequest request{
      .capture = {250'000, {noise, noise}}, .wants_shock_spectra = true, .wants_response = true};
  return bench::Seconds([&] { benchmark::DoNotOptimize(modalscope::AnalyseResonances(request)); });
}

const bench::SpeedTarget kDetectorLoad("eventtrigger: defaults at 25 kHz, % of a core", 3,
                                       [] { return LoadWithDefaults("eventtrigger", 25'000); });
const bench::SpeedTarget kVectorLoad("eventtrigger: three components at 1 MHz, % of a core", 30, LoadOfFastVector);
const bench::SpeedTarget kDetectorMemory("eventtrigger: after 1000 events, MB resident", 100, MemoryAfterManyEvents);

const bench::SpeedTarget kArmedLoad("modalscope: armed with the defaults, % of a core", 3,
                                    [] { return LoadWithDefaults("modalscope", 25'000); });
const bench::SpeedTarget kLongBlocksLoad("modalscope: blocks of 125,000 at 250 kHz, % of a core", 4,
                                         [] { return LoadWithDefaults("modalscope", 250'000); });
const bench::SpeedTarget kAnalysisTime("modalscope: analysis of 125,000 samples, s", 0.12, SecondsForAnAnalysis);

}  // namespace
}  // namespace qelora
