#include "scenario.h"
#include "support/process.h"
#include "support/trace.h"

namespace qelora::test {
namespace {

constexpr double kRateHz = 5000;
constexpr double kReceiverAheadS = -4;

/// A module with a receiver that is four seconds behind the computer, and one that has only the computer's clock. Their
/// inputs count samples from each start, so that with the traces one knows when each sample was really taken.
class TwoClocks : public testing::Test {
 protected:
  static RigModule Module(int serial, const QString& keys) {
    return {.type = 17,
            .serial = serial,
            .rate_hz = kRateHz,
            .inputs = {Ramp()},
            .dac_outputs = 1,
            .more_keys = keys,
            .trace = ScratchPath(QString("trace%1").arg(serial))};
  }

  /// When a channel's sample of that time was taken.
  double MomentOf(int channel, double time_s) {
    constexpr int kRampCounts = 32'768;
    const double expected_s = TraceClock() - (client_.CurrentTime(channel) - time_s);
    const double count = std::round(client_.ReadAt(channel, time_s, 1).back() / client_.MinLevel(channel));
    const double start_s = Trace(modules_[channel]).Runs().back().clock_s;
    const double laps = std::round(((expected_s - start_s) * kRateHz - count) / kRampCounts);
    return start_s + (count + 1 + laps * kRampCounts) / kRateHz;
  }

  static double SourceTimeAt(double moment_s) {
    return QDateTime::currentMSecsSinceEpoch() / 1000.0 - (TraceClock() - moment_s) + kReceiverAheadS;
  }

  void ExpectOneTime(const char* after, bool is_timed) {
    const double time_s = client_.WaitSeconds(1, 0.5) - 0.1;  // The traces are 0.2 s late.
    // An ordinary start tells one module after the other, and a busy computer may be held up in between.
    const auto start_s = [this](int module) { return Trace(modules_[module]).Runs().back().clock_s; };
    const double tolerance_s = 0.002 + (is_timed ? 0 : std::abs(start_s(1) - start_s(0)));
    const double moment_s = MomentOf(0, time_s);
    EXPECT_NEAR(MomentOf(1, time_s), moment_s, tolerance_s) << after;
    EXPECT_NEAR(client_.GetStartTime() + time_s, SourceTimeAt(moment_s), tolerance_s) << after;
    EXPECT_NEAR(client_.WorkingTime(), client_.CurrentTime(0), 0.05) << after;
  }

  const std::vector<RigModule> modules_ = {Module(1, QString(R"("gps": {"offset": %1})").arg(kReceiverAheadS)),
                                           Module(2, "")};
  const Rig rig_{modules_};
  Client client_;
};

TEST_F(TwoClocks, HaveOneTimeFromATimedStartOnWhateverHappensBesideThem) {
  const double before_s = client_.GetStartTime();
  client_.SetStartUTCTime(std::ceil(SourceTimeAt(TraceClock())) + 1);
  ASSERT_TRUE(WaitFor([&] { return client_.GetStartTime() != before_s && client_.CurrentTime(0) > 0; }));
  ExpectOneTime("the timed start", true);

  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  ExpectOneTime("an output was taken", false);
  rig_.Rewrite({modules_[0], modules_[1], {.type = 17, .serial = 3, .inputs = {Dc(1)}}});
  client_.WaitForChannel("Sig_3_1");
  ExpectOneTime("a third module was plugged in", false);

  // The player enters file mode and leaves it.
  server::ServerInfoS& info = client_.PointAllInfo();
  info.ReaderMode = server::PlaybackMode::kEnter;
  ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kPlayback; }));
  info.ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kLive && client_.CurrentTime(0) > 0; }));
  ExpectOneTime("a record was played", true);
  EXPECT_EQ(client_.GetStartTime(), std::floor(client_.GetStartTime())) << "the modules started on a second again";
}

TEST_F(TwoClocks, AStartThatHasPassedIsJournalledAndNamedTruly) {
  const double before_s = client_.GetStartTime();
  client_.satGPS(8);
  client_.SetShiftGPS(-kReceiverAheadS);
  client_.SetStartUTCTime(std::floor(SourceTimeAt(TraceClock())) - 10);
  ASSERT_TRUE(WaitFor([&] { return client_.GetStartTime() != before_s && CountInJournal("has passed") == 1; }));
  ExpectOneTime("the late start", true);
  EXPECT_EQ(client_.enaGPSync(-1), 0) << "nobody has to end the request";
}

}  // namespace
}  // namespace qelora::test
