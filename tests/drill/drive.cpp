#include "drive.h"

#include <cmath>
#include <optional>
#include <set>
#include <vector>

#include "support/home.h"

namespace qelora::drill {
namespace {

/// Frame n of the channel time carries the stamp n modulo this. It is a prime, so no number of laps is a period.
constexpr std::int64_t kStamps = 30'011;
/// Stamp 0 is one step, as 0 V is silence.
constexpr double kStepV = 0.25e-3;

QString OriginsPath() {
  return test::ScratchPath("origins");
}

std::int64_t Wrapped(std::int64_t stamp) {
  return (stamp % kStamps + kStamps) % kStamps;
}

/// The stamps that belong to frame 0 of the runs that the writer has seen.
std::set<std::int64_t> StampsOfOrigins() {
  std::set<std::int64_t> stamps;
  for (const QByteArray& line : test::ReadFile(OriginsPath()).split('\n')) {
    if (!line.isEmpty()) stamps.insert(Wrapped(line.toLongLong()));
  }
  return stamps;
}

void JudgeRun(const test::TracedSignal& output, const std::set<std::int64_t>& origins, DriveFindings& findings) {
  std::optional<std::int64_t> run_origin;
  for (std::int64_t frame = 0; frame < std::ssize(output.volts); ++frame) {
    if (output.volts[frame] == 0) continue;
    ++findings.frames;
    const std::int64_t origin = Wrapped(std::llround(output.volts[frame] / kStepV) - 1 - frame);
    if (!run_origin && origins.contains(origin)) run_origin = origin;
    if (origin == run_origin) continue;
    findings.faults << QString("frame %1 of the run from %2 s was written for another moment")
                           .arg(frame)
                           .arg(output.clock_s, 0, 'f', 3);
    return;
  }
}

}  // namespace

const double Drive::kLevelV = kStamps * kStepV / kCrestFactor;

test::RigModule Drive::WithOutput(test::RigModule module) {
  module.dac_outputs = 1;
  module.dac_rate_hz = 200'000;
  module.dac_bits = 32;
  module.trace = test::ScratchPath("trace");
  return module;
}

QByteArray Drive::PlayCommand() {
  std::vector<float> millivolts;
  for (int stamp = 0; stamp < kStamps; ++stamp) millivolts.push_back(static_cast<float>((stamp + 1) * kStepV * 1000));
  return QString("repeat 0 %1 %2").arg(test::WriteSamples("stamps", millivolts), OriginsPath()).toUtf8();
}

void Drive::Judge(const test::Trace& trace) {
  const std::set<std::int64_t> origins = StampsOfOrigins();
  const auto runs = std::ssize(trace.Runs());
  for (int run = 0; run < runs; ++run) JudgeRun(trace.Output(0, run), origins, findings_);
}

}  // namespace qelora::drill
