#include "generators/common/control/output.h"

#include <gtest/gtest.h>

#include "server/dataport/codes.h"
#include "support/shaker/stand.h"

namespace qelora::shaker {
namespace {

constexpr int kOutOfTime = dataport::WriteCode::kOutOfTime;

class ShakerOutput : public testing::Test {
 protected:
  ShakerOutput() { output_.SetAttenuation(1); }

  /// Completes cycles for so long; returns whether the last one was undisturbed.
  bool Cycle(double seconds) {
    bool is_sound = false;
    for (long cycles = std::lround(seconds / 0.02); cycles > 0; --cycles) {
      stand_.Pass(0.02);
      is_sound = output_.CompleteCycle(stand_.Now() - 0.1, stand_.Now());
    }
    return is_sound;
  }
  static std::vector<float> Block(double seconds, float millivolts) {
    return std::vector<float>(std::lround(seconds * 100'000), millivolts);
  }
  double In(double seconds) { return *output_.Time() + seconds; }
  double PeakSince(double from_s) { return test::PeakOf(stand_.OutputBetween(from_s, stand_.Now())); }

  test::ShakerStand stand_;
  Output output_{stand_, stand_.clock(), std::chrono::milliseconds(20)};
};

TEST_F(ShakerOutput, TakesBlocksOnlyWhileCyclesCompleteAndNeverFarAhead) {
  EXPECT_EQ(output_.Emit(In(1), Block(1, 100)), Output::kHeld);
  Cycle(0.02);
  EXPECT_EQ(output_.Emit(In(3.1), Block(1, 100)), kOutOfTime);
  EXPECT_EQ(output_.Emit(In(2.9), Block(1, 100)), 0);
  stand_.Pass(1.1);
  EXPECT_EQ(output_.Emit(In(1), Block(1, 100)), Output::kHeld);
  EXPECT_TRUE(output_.TakeInterruption());
  Cycle(5);
  EXPECT_EQ(PeakSince(0), 0);
}

TEST_F(ShakerOutput, AfterASilenceNothingOldIsHeardEvenWhenTheZerosAreRefusedAtFirst) {
  for (const double refused_s : {0.0, 0.6}) {
    Cycle(0.5);
    ASSERT_EQ(output_.Emit(In(0.1), Block(3.8, 1000)), 0);
    Cycle(0.5);
    ASSERT_NEAR(PeakSince(stand_.Now() - 0.1), 1000, 1);

    stand_.FailWrites(refused_s > 0 ? kOutOfTime : 0);
    output_.Silence();
    const double silenced_s = stand_.Now();
    Cycle(refused_s);
    stand_.FailWrites(0);
    Cycle(0.04);
    ASSERT_EQ(output_.Emit(In(1), Block(0.5, 10)), 0);
    Cycle(4);
    EXPECT_NEAR(PeakSince(silenced_s), 10, 0.2) << refused_s;
  }
}

TEST_F(ShakerOutput, ASilenceNeedsNoAttenuatorEvenWhenItsFirstZerosAreRefused) {
  Cycle(0.5);
  ASSERT_EQ(output_.Emit(In(0.1), Block(3.8, 1000)), 0);
  Cycle(0.5);
  const double silent_from_s = In(Output::kLeastLeadS);
  stand_.FailWrites(kOutOfTime, 2);
  stand_.DelayAttenuator(2);
  output_.Silence();
  EXPECT_EQ(PeakSince(silent_from_s), 0);
}

TEST_F(ShakerOutput, ANewOneSilencesWhatAnEarlierTestLeftQueued) {
  Cycle(0.5);
  ASSERT_EQ(output_.Emit(In(0.1), Block(3.8, 1000)), 0);
  Output next(stand_, stand_.clock(), std::chrono::seconds(1));
  next.SetAttenuation(1);
  for (int cycle = 0; cycle < 50; ++cycle) {
    std::ignore = next.CompleteCycle(0, stand_.Now());
    stand_.Pass(0.1);
  }
  EXPECT_EQ(PeakSince(0), 0);
}

TEST_F(ShakerOutput, EveryKindOfInterruptionSilencesAndDisturbsUntilANewDriveIsHeard) {
  const struct {
    const char* name;
    std::function<void()> cause;
  } cases[] = {{"restart",
                [&] {
                  stand_.RestartModules(0.3);
                  stand_.Pass(0.3);
                }},
               {"gap", [&] { output_.Continue(*output_.DriveEnd() + 0.01, Block(0.1, 500)); }},
               {"queue runs out", [&] { Cycle(2.1); }},
               {"no cycle", [&] { stand_.Pass(1.1); }},
               {"refused read", [&] { output_.Interrupt(); }}};
  for (const auto& [name, cause] : cases) {
    SCOPED_TRACE(name);
    EXPECT_FALSE(Cycle(0.5));
    ASSERT_EQ(output_.Continue(In(0.5), Block(2.5, 500)), 0);
    EXPECT_FALSE(Cycle(0.6));
    EXPECT_TRUE(Cycle(0.4));
    EXPECT_FALSE(output_.TakeInterruption());

    cause();
    EXPECT_FALSE(Cycle(0.02));
    const double noticed_s = stand_.Now();
    EXPECT_FALSE(Cycle(2));
    EXPECT_TRUE(output_.TakeInterruption());
    EXPECT_FALSE(output_.IsLinkLost());
    EXPECT_EQ(PeakSince(noticed_s), 0);
  }
}

TEST_F(ShakerOutput, AStopJustAfterTheLookForOneLosesTheLinkToo) {
  Cycle(0.2);
  stand_.DelayAttenuator(6);  // It is about to be opened.
  Cycle(0.2);
  EXPECT_TRUE(output_.IsLinkLost());
}

TEST_F(ShakerOutput, ARestIsNoInterruptionButItsSilenceIsNoData) {
  Cycle(0.5);
  const double start_s = In(0.5);
  ASSERT_EQ(output_.Continue(start_s, Block(1, 500), Block(0.2, 100)), 0);
  output_.Rest();
  Cycle(3);
  ASSERT_EQ(output_.Continue(start_s + 3, Block(2, 500)), 0);
  EXPECT_TRUE(Cycle(1));
  EXPECT_FALSE(output_.TakeInterruption());
  EXPECT_FALSE(output_.IsDisturbed(start_s + 0.1, start_s + 0.9));
  EXPECT_TRUE(output_.IsDisturbed(start_s + 0.9, start_s + 1.1));
  EXPECT_NEAR(test::PeakOf(stand_.OutputBetween(start_s + 1.01, start_s + 2.9)), 100, 1);
}

}  // namespace
}  // namespace qelora::shaker
