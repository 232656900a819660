#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QRandomGenerator>
#include <cmath>
#include <iostream>
#include <map>

#include "ramps.h"
#include "stand.h"
#include "support/journal.h"
#include "support/wait.h"

namespace qelora::drill {
namespace {

using namespace std::chrono_literals;

constexpr int kShortRunFaults = 10;
/// Every so many faults the victim is the server or the device host, in turn.
constexpr int kServicePeriod = 10;
/// Every so many faults a client stays stopped for long.
constexpr int kLongStopPeriod = 33;
constexpr auto kLongStop = 15s;
constexpr int kMostOverloadAttempts = 3;

enum class Fault { kKill, kStop, kRestart, kKillWhileStarting, kStopWhileStarting, kStopForLong };
constexpr const char* kFaultNames[] = {"kill",         "stop", "restart", "kill while starting", "stop while starting",
                                       "stop for long"};
/// The services are started by their users, not by the drill, and meet only the first three.
constexpr int kServiceFaults = 3;
constexpr int kFrequentFaults = 5;

int Setting(const char* variable, int fallback) {
  return qEnvironmentVariableIsSet(variable) ? qEnvironmentVariableIntValue(variable) : fallback;
}

void Inflict(Stand& stand, Fault fault, const QString& victim, bool is_client, QRandomGenerator& random) {
  const auto up_to = [&](std::chrono::milliseconds most) { return most * random.bounded(1, 101) / 100; };
  const auto start_anew = [&] {
    stand.Kill(victim);
    stand.Start(victim);
    test::RunEventsFor(up_to(200ms));
  };
  switch (fault) {
    case Fault::kKill:
      return stand.Kill(victim);
    case Fault::kStop:
      // The module's own buffer lasts 1.3 s, and the drive that a program has queued up to 2 s.
      return stand.HoldUp(victim, up_to(!is_client ? 3000ms : stand.DrivesOutput(victim) ? 7000ms : 500ms));
    case Fault::kRestart:
      return stand.Close(victim);
    case Fault::kKillWhileStarting:
      start_anew();
      return stand.Kill(victim);
    case Fault::kStopWhileStarting:
      start_anew();
      return stand.HoldUpAmongVisitors(victim, up_to(500ms));
    case Fault::kStopForLong:
      start_anew();
      return stand.HoldUpAmongVisitors(victim, kLongStop);
  }
}

void ShutDownAndJudge(Stand& stand) {
  stand.ShutDown();
  const RampFindings& ramps = stand.Ramps();
  EXPECT_GT(ramps.samples, 0);
  EXPECT_GT(ramps.tone_samples, 0);
  EXPECT_TRUE(ramps.faults.isEmpty()) << ramps.faults.join('\n').toStdString();
  const DriveFindings& drive = stand.StampedDrive();
  EXPECT_GT(drive.frames, 0);
  EXPECT_TRUE(drive.faults.isEmpty()) << drive.faults.join('\n').toStdString();
  std::cout << "frames heard at the output: " << drive.frames << '\n';
  for (const auto& [program, output] : stand.Outputs()) {
    EXPECT_TRUE(output.faults.isEmpty()) << program.toStdString() << ": " << output.faults.join('\n').toStdString();
    std::cout << program.toStdString() << " was at most " << output.loudest << " times as loud as settled, and silent "
              << output.latest_silence_s << " s after a fault (" << output.silences << " times heard)\n";
  }
}

// scripts/drill runs this one at length.
TEST(Drill, RandomFaultsHarmNobodyElse) {
  const int faults = Setting("QELORA_DRILL_FAULTS", kShortRunFaults);
  QRandomGenerator random(Setting("QELORA_DRILL_SEED", 1));
  Stand stand;
  const QStringList clients = stand.ClientPrograms();
  std::map<std::string, int> tally;
  std::pair<qint64, std::string> slowest_recovery_ms;
  for (int number = 1; number <= faults; ++number) {
    const bool is_client = number % kServicePeriod != 0;
    const QString service = number / kServicePeriod % 2 == 1 ? kServer : kDeviceHost;
    const QString victim = is_client ? clients[random.bounded(clients.size())] : service;
    const int kind = is_client && number % kLongStopPeriod == 0
                         ? static_cast<int>(Fault::kStopForLong)
                         : random.bounded(is_client ? kFrequentFaults : kServiceFaults);
    const std::string text = std::string(kFaultNames[kind]) + ' ' + victim.toStdString();
    std::cout << number << ": " << text << " at " << std::llround(test::TraceClock()) << " s" << std::endl;
    ++tally[kFaultNames[kind]];
    ++tally[victim.toStdString()];

    Inflict(stand, static_cast<Fault>(kind), victim, is_client, random);
    QElapsedTimer recovery;
    recovery.start();
    stand.Recover();
    slowest_recovery_ms = std::max(slowest_recovery_ms, {recovery.elapsed(), text});
    stand.Judge();
  }

  ShutDownAndJudge(stand);
  const RampFindings& ramps = stand.Ramps();
  for (const auto& [what, count] : tally) std::cout << what << ": " << count << '\n';
  std::cout << "slowest recovery: " << slowest_recovery_ms.first << " ms after " << slowest_recovery_ms.second << '\n'
            << "records: " << ramps.records << ", ramp samples: " << ramps.samples << '\n'
            << "gaps in the ramps: " << ramps.pauses << " pauses, " << ramps.losses << " losses\n"
            << "overruns of the module: " << test::CountInJournal("acqserver: потеряны данные") << '\n'
            << "stops by the watchdog: " << test::CountInJournal("qxhost: сервер данных не отвечает") << std::endl;
}

TEST(Drill, OnlyTheUserSwitchesAnOutputOnAgainAfterALongBreak) {
  Stand stand;
  for (const char* program : {"Regulator", "randshake"}) {
    stand.HoldUp(program, 8s);
    stand.Recover();
  }
  stand.Judge();
  ShutDownAndJudge(stand);
}

TEST(Drill, SamplesLostToOverloadAreInTheJournal) {
  Stand stand;
  // The server's rings last 10 s. Should the server itself lose samples meanwhile, the record is broken off instead.
  const auto complaints = [] { return test::CountInJournal("стерта") + test::CountInJournal("прервана"); };
  // Nothing is lost if `writer` has just begun to rest, or if the server is late too. A loss that goes untold in any
  // attempt is found in the ramps.
  bool has_complained = false;
  for (int attempt = 0; attempt < kMostOverloadAttempts && !has_complained; ++attempt) {
    const auto complaints_before = complaints();
    stand.HoldUp(kWriter, 11s);
    has_complained = test::WaitFor([&] { return complaints() > complaints_before; }, 10s);
    stand.Recover();
    stand.Judge();
  }
  EXPECT_TRUE(has_complained);

  const auto pauses_before = test::CountInJournal("acqserver: сбор данных прерван");
  stand.HoldUp(kServer, 2s);
  EXPECT_TRUE(test::WaitFor([&] { return test::CountInJournal("acqserver: сбор данных прерван") > pauses_before; }));
  EXPECT_TRUE(test::WaitFor([] { return test::CountInJournal("acqserver: потеряны данные") > 0; }));
  stand.Recover();
  stand.Judge();
  ShutDownAndJudge(stand);
}

}  // namespace
}  // namespace qelora::drill
