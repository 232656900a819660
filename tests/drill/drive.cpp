#include "drive.h"

#include <QFile>
#include <cmath>
#include <filesystem>
#include <optional>
#include <set>
#include <vector>

#include "support/home.h"
#include "support/trace.h"

namespace qelora::drill {
namespace {

/// Frame n of the channel time carries the stamp n modulo this. It is a prime, so no number of laps is a period.
constexpr std::int64_t kStamps = 30'011;
/// Stamp 0 is one step, as 0 V is silence.
constexpr double kStepV = 0.25e-3;
constexpr const char* kTraceSuffixes[] = {"", ".out"};

QString OriginsPath() {
  return test::ScratchPath("origins");
}

QString KeptTracePath() {
  return test::ScratchPath("kept_trace");
}

std::filesystem::path FileOf(const QString& trace, const char* suffix) {
  return QFile::encodeName(trace + suffix).toStdString();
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

void Drive::FollowHost() {
  std::error_code none_is_kept;
  if (std::filesystem::equivalent(FileOf(module_.trace, ""), FileOf(KeptTracePath(), ""), none_is_kept)) return;
  if (QFile::exists(KeptTracePath())) JudgeKeptTrace();
  for (const char* suffix : kTraceSuffixes) {
    std::filesystem::create_hard_link(FileOf(module_.trace, suffix), FileOf(KeptTracePath(), suffix));
  }
}

DriveFindings Drive::Finish() {
  JudgeKeptTrace();
  return findings_;
}

void Drive::JudgeKeptTrace() {
  test::RigModule kept = module_;
  kept.trace = KeptTracePath();
  const test::Trace trace(kept);
  const std::set<std::int64_t> origins = StampsOfOrigins();
  const auto runs = std::ssize(trace.Runs());
  for (int run = 0; run < runs; ++run) JudgeRun(trace.Output(0, run), origins, findings_);
  for (const char* suffix : kTraceSuffixes) std::filesystem::remove(FileOf(KeptTracePath(), suffix));
}

}  // namespace qelora::drill
