#include <cmath>
#include <functional>
#include <stdexcept>
#include <vector>

#include "analysis/narrowspec/remote.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/process.h"
#include "support/processor_share.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora::narrowspec {
namespace {

using bench::kMeasuredSeconds;
using bench::PercentOfACore;

/// With one block to an average, so that each goes all the way to decibels.
double BlockOverTransform(int length) {
  std::vector<float> block(length);
  for (int i = 0; i < length; ++i) block[i] = std::sin(0.001 * i * i);
  Worker worker({.spectrum = {.rate_hz = 250'000, .length = length, .step_s = 0.01, .averaging_s = 0.01}}, {});
  dsp::RealFft fft(length);
  std::ranges::copy(block, fft.Samples().begin());
  return bench::Ratio([&] { benchmark::DoNotOptimize(worker.Process(block, {.rows = true})); }, [&] { fft.Forward(); });
}

/// With the window shown. It keeps up when a spectrum comes for each second of signal.
double LoadOfLongBlocks() {
  const test::Rig rig({.rate_hz = 250'000, .inputs = {test::Noise(1, 7)}});
  test::Client client;
  test::HostedProgram program("narrowspec");
  program.ShowUnit(true);
  program.SetParam(static_cast<int>(Command::kLength), 100'000);
  program.SetParam(static_cast<int>(Command::kSendLength));
  if (!program.WaitForValue(100'000, 0, static_cast<int>(Command::kSendLength)))
    throw std::runtime_error("no spectrum");

  int spectra = 0;
  QObject::connect(&program, &unit::UnitHost::ResultReceived, [&] { ++spectra; });
  const double from_s = client.CurrentTime(0);
  const double percent = PercentOfACore(program.ProcessId(), client);
  if (spectra + 2 < client.CurrentTime(0) - from_s) throw std::runtime_error("the program fell behind");
  return percent;
}

double WithDefaults(const std::function<double(qint64, test::Client&)>& measure) {
  const test::Rig rig({.inputs = {test::Noise(1, 7)}});
  test::Client client;
  const test::Process program("narrowspec");
  return measure(program.Id(), client);
}

const bench::SpeedTarget kPowerOfTwo("narrowspec: 262,144 samples to dB / bare transform", 2,
                                     [] { return BlockOverTransform(262'144); });

const bench::SpeedTarget kRoundLength("narrowspec: 100,000 samples to dB / bare transform", 2,
                                      [] { return BlockOverTransform(100'000); });

const bench::SpeedTarget kLongBlocks("narrowspec: 250 kHz in blocks of 100,000, % of a core", 6, LoadOfLongBlocks);

const bench::SpeedTarget kDefaultLoad("narrowspec: defaults, % of a core", 1.2,
                                      [] { return WithDefaults(PercentOfACore); });

const bench::SpeedTarget kDefaultMemory("narrowspec: defaults, MB resident", 100, [] {
  return WithDefaults([](qint64 process, test::Client& client) {
    client.WaitSeconds(0, kMeasuredSeconds);
    return test::ResidentMegabytes(process);
  });
});

}  // namespace
}  // namespace qelora::narrowspec
