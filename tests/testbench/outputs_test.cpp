#include <gmock/gmock.h>

#include <QDateTime>
#include <algorithm>
#include <cmath>
#include <csignal>
#include <numbers>
#include <set>
#include <thread>

#include "peer_writer.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/stopped_holder.h"
#include "support/suspend.h"
#include "support/trace.h"

namespace qelora::test {
namespace {

using namespace std::chrono_literals;

constexpr char kEcho[] = "Генератор 1";
constexpr char kWatchdogLine[] = "qxhost: сервер данных не отвечает";
constexpr double kDacRateHz = 100'000;

/// Between 1 and 3 V, so that no frame of it is silent.
std::vector<float> ToneMillivolts(double seconds) {
  std::vector<float> tone(std::lround(seconds * kDacRateHz));
  for (std::size_t n = 0; n < tone.size(); ++n) {
    tone[n] = static_cast<float>(2000 + 1000 * std::sin(2 * std::numbers::pi * 173.3 * n / kDacRateHz));
  }
  return tone;
}

RigModule LoopedModule() {
  return {.inputs = {Loop(), Ramp()}, .dac_outputs = 2, .trace = ScratchPath("trace")};
}

/// A writer on the first output of a module, and a client that watches.
struct Bench {
  explicit Bench(const RigModule& module = LoopedModule()) : rig(module), trace(module) {}

  /// Returns, once the tone is heard, the channel time at which it began.
  double Play(double seconds) {
    const double start_s = writer.Queue(WriteSamples("tone", ToneMillivolts(seconds)));
    EXPECT_GT(client.ReadAt(0, start_s + 0.01, 1).front(), 0);
    return start_s;
  }

  double Origin() { return client.OriginTime(client.WaitForChannel(kEcho)); }
  float PeakBetween(double from_s, double to_s) const { return trace.OutputBetween(0, from_s, to_s).Peak(); }

  /// Returns the moment from which the server stood.
  double StopServer() const {
    EXPECT_TRUE(Suspend(server));
    return TraceClock();
  }
  void ResumeServer() const { ::kill(static_cast<pid_t>(server), SIGCONT); }

  const Rig rig;
  const Trace trace;
  Client client;
  const qint64 server = ProcessesInHome("acqserver").at(0);
  const std::unique_ptr<server::SharedState> state = server::SharedState::Open();
  PeerWriter writer;
};

TEST(KilledWriter, FallsSilentAtOnceWhateverLockIsHeld) {
  for (const std::string_view held : {"none", "slot", "tables"}) {
    const Home home;
    Bench bench;
    bench.Play(5);
    std::optional<StoppedHolder> holder;
    if (held == "slot") holder.emplace(bench.state->ledger().holdings[server::kFirstClientSlot].mutex);
    if (held == "tables") holder.emplace(bench.state->ledger().table_mutex);
    bench.writer.Kill();
    const double killed_s = TraceClock();
    EXPECT_EQ(bench.PeakBetween(killed_s + 0.2, killed_s + 1), 0) << held;
  }
}

TEST(KilledWriter, TakesNothingFromAnotherOutputBeforeTheRestart) {
  RigModule module = LoopedModule();
  module.dac_outputs = 3;  // Such frames run over the end of the ring, which they fill in 3.5 s.
  Bench bench(module);
  dataport::CDataportCtrl other;
  ASSERT_EQ(other.ConnectDac(1), 0);
  ASSERT_EQ(other.SetChanDac(2), 0);
  bench.client.WaitUntil(0, bench.Origin() + 1.3);
  const std::vector<float> tone = ToneMillivolts(1.5);
  // The lead is also the time that the second write has.
  const double end_s = bench.writer.Queue(WriteSamples("tone", tone), 1.5) + 1.5;
  ASSERT_EQ(other.PutData(1, end_s, tone), 0);

  const StoppedHolder holder(bench.state->ledger().table_mutex);
  bench.writer.Kill();
  const double killed_s = TraceClock();
  EXPECT_EQ(bench.PeakBetween(killed_s + 0.2, killed_s + 3.2), 0);
  EXPECT_EQ(std::ranges::count_if(bench.trace.Output(1).volts, [](float volts) { return volts != 0; }),
            std::ssize(tone));
}

TEST(KilledWriter, NeverMeetsAnAttenuatorThatItsSuccessorOpens) {
  Bench bench;
  dataport::CDataportCtrl successor;
  ASSERT_EQ(successor.ConnectDac(0), 0);
  ASSERT_EQ(successor.SetAttenuation(0, 0.1f), 0);
  bench.Play(5);
  // Nobody but the successor can know of the death.
  const double stopped_s = bench.StopServer();
  bench.writer.Kill();
  EXPECT_EQ(successor.SetAttenuation(0, 0.05f), 0);
  const std::jthread resumer([&] {
    std::this_thread::sleep_for(500ms);
    bench.ResumeServer();
  });
  EXPECT_EQ(successor.SetAttenuation(0, 1), 0);
  EXPECT_EQ(successor.GetAttenuation(0), 1);
  EXPECT_LE(bench.PeakBetween(stopped_s, TraceClock() + 0.3), 0.301);
}

TEST(StoppedServer, LosesItsOutputToTheWatchdogAndStartsAnewWithAnEmptyRing) {
  Bench bench;
  bench.Play(5);
  const double origin_s = bench.Origin();
  const double stopped_s = bench.StopServer();
  EXPECT_EQ(bench.PeakBetween(stopped_s + 2.2, stopped_s + 13), 0);
  EXPECT_GT(bench.PeakBetween(stopped_s + 1, stopped_s + 1.1), 0);
  const std::size_t runs = bench.trace.Runs().size();
  bench.ResumeServer();
  ASSERT_TRUE(WaitFor([&] { return bench.trace.Runs().size() > runs; }));
  EXPECT_NE(bench.Origin(), origin_s);
  // By then the place of the tone in the ring has been played.
  EXPECT_EQ(bench.PeakBetween(stopped_s + 13, TraceClock() + 3), 0);
  EXPECT_EQ(CountInJournal(kWatchdogLine), 1);
  bench.Play(0.1);
}

TEST(StoppedServer, KeepsTheInputsAndMovesTheOriginEvenWhileTheRestartIsPutOff) {
  RigModule module = LoopedModule();
  module.dac_rate_hz = 500'000;  // Half a lap is 1.05 s.
  Bench bench(module);
  const double start_s = bench.Play(4);
  const double origin_s = bench.Origin();
  const int echo = bench.client.WaitForChannel(kEcho);
  const StoppedHolder holder(bench.state->ledger().table_mutex);
  const double stopped_s = bench.StopServer();
  EXPECT_EQ(bench.PeakBetween(stopped_s + 1.25, stopped_s + 3), 0);
  bench.ResumeServer();
  const std::vector<float> ramp = bench.client.ReadAt(1, start_s + 2.5, 60'000);
  EXPECT_NE(bench.client.OriginTime(echo), origin_s);
  const auto count = [&](float value) { return std::lround(value / bench.client.MinLevel(1)); };
  EXPECT_EQ((count(ramp.front()) + 59'999) % 32768, count(ramp.back()));
}

TEST(Queue, IsHeardWholeWhileItsWriterAndTheServerAreStoppedAndAChannelIsPublished) {
  Bench bench;
  const double start_s = bench.Play(3);
  const double origin_s = bench.Origin();
  ASSERT_TRUE(Suspend(bench.writer.Id()));
  bench.StopServer();
  RunEventsFor(500ms);
  bench.ResumeServer();
  const Publisher publisher("new", 1000);

  const std::vector<float> tone = ToneMillivolts(3);
  const std::vector<float> echo = bench.client.ReadAt(bench.client.WaitForChannel(kEcho), start_s + 3.1, 80'000);
  EXPECT_THAT(bench.client.ReadAt(0, start_s + 3.1, 80'000), testing::Pointwise(testing::FloatEq(), echo));
  EXPECT_EQ(echo.front(), 0);
  EXPECT_EQ(echo.back(), 0);
  EXPECT_EQ(bench.Origin(), origin_s);
  EXPECT_EQ(CountInJournal(kWatchdogLine), 0);

  const double begin_s = bench.trace.Runs().back().clock_s + start_s - origin_s - 0.5 / kDacRateHz;
  const std::vector<float> heard = bench.trace.OutputBetween(0, begin_s, begin_s + 3).volts;
  ASSERT_EQ(heard.size(), tone.size());
  for (std::size_t n = 0; n < tone.size(); ++n) ASSERT_NEAR(heard[n] * 1000, tone[n], 0.16) << n;
}

TEST(Queue, ObeysTheAttenuatorAtOnceAndIsDroppedWhenAnotherOutputIsTaken) {
  Bench bench;
  dataport::CDataportCtrl other;
  ASSERT_EQ(other.ConnectDac(0), 0);
  bench.Play(5);
  const double origin_s = bench.Origin();
  ASSERT_EQ(other.SetAttenuation(0, 0.5f), 0);
  const double halved_s = TraceClock();
  EXPECT_NEAR(bench.PeakBetween(halved_s + 0.02, halved_s + 0.1), 1.5, 0.001);
  EXPECT_EQ(bench.Origin(), origin_s);

  ASSERT_EQ(other.SetChanDac(1), 0);
  const double taken_s = TraceClock();
  EXPECT_NE(bench.Origin(), origin_s);
  EXPECT_EQ(bench.PeakBetween(taken_s, taken_s + 2), 0);
  EXPECT_EQ(other.GetAttenuation(0), 0.5f);
}

TEST(Queue, ReachesHalfARingBeyondAnEchoThatLeadsTheInputs) {
  const Rig rig(LoopedModule());
  Client port;
  ASSERT_EQ(port.ConnectDac(0), 0);
  const int echo = port.WaitForChannel(kEcho);
  port.WaitSeconds(echo, 0.1);
  // The two times are those of one cycle only while the server is not in the middle of the next.
  EXPECT_TRUE(WaitFor([&] { return std::abs(port.CurrentTime(echo) - port.CurrentTime(0) - 0.02) < 0.001; }));
  const std::vector<float> block(100);
  const auto put = [&](double lead_s) { return port.PutData(0, port.CurrentTime(echo) + lead_s + 0.001, block); };
  for (const double lead_s : {0.06, 5.24}) EXPECT_TRUE(WaitFor([&] { return put(lead_s) == 0; })) << lead_s;
  for (const double lead_s : {0.035, 5.3}) {
    EXPECT_TRUE(WaitFor([&] { return put(lead_s) == dataport::WriteCode::kOutOfTime; })) << lead_s;
  }
}

TEST(EchoOrigin, IsNewAfterEveryRestartEvenWhenEachBeginsAtTimeZero) {
  Bench bench;
  std::set<double> origins;
  for (int start = 0; start < 3; ++start) {
    const std::int64_t start_s = QDateTime::currentSecsSinceEpoch() + 2;
    bench.client.SetStartUTCTime(start_s);
    ASSERT_TRUE(WaitFor([&] { return bench.client.GetStartTime() == start_s; }));
    bench.state->LockTables().unlock();  // The server holds it to the end of the restart.
    bench.client.WaitUntil(0, 0.01);
    EXPECT_TRUE(origins.insert(bench.Origin()).second) << start;
  }
  const double start_s = bench.Play(0.1);
  const std::vector<float> edge{0, 2000};
  for (const int channel : {0, bench.client.WaitForChannel(kEcho)}) {
    EXPECT_THAT(bench.client.ReadAt(channel, start_s + 40e-6, 2), testing::Pointwise(testing::FloatNear(0.2f), edge));
  }
}

}  // namespace
}  // namespace qelora::test
