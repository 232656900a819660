#include <numeric>

#include "peer/codes.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/process.h"

namespace qelora::test {
namespace {

using testing::ElementsAre;

TEST(Unit, CommandsSentBeforeStartUpArriveWholeAndInOrder) {
  std::vector<float> curve(262'144);
  std::iota(curve.begin(), curve.end(), 0.5f);
  HostedProgram peer("UNIT_peer.exe");
  ASSERT_TRUE(peer.SetParam(0, 1.5) && peer.SetArray(0, curve) && peer.SetText(0, "Яz", 2) && peer.ShowUnit(true));
  for (int i = 0; i < 500; ++i) ASSERT_TRUE(peer.SetParam(0, i));

  EXPECT_THAT(peer.NextResult(), ElementsAre(1.5));
  curve.insert(curve.begin(), 0);
  EXPECT_TRUE(peer.NextResult() == curve);
  EXPECT_THAT(peer.NextResult(), ElementsAre(2, 0x42F, 'z'));
  for (int i = 0; i < 500; ++i) ASSERT_THAT(peer.NextResult(), ElementsAre(i));
  EXPECT_THAT(peer.NextResult(kPeerShown), ElementsAre(1));
  EXPECT_TRUE(peer.IsResponding());
}

TEST(Unit, StartsOnlyProgramsOfTheInstallFolder) {
  unit::UnitHost host;
  for (const char* key : {"", "nothing", "/bin/true", "../bin/unit_peer", "true", "unit_peer -1"}) {
    EXPECT_FALSE(host.Start(key)) << key;
    EXPECT_FALSE(host.SetParam(0));
  }
}

TEST(Unit, HostLearnsHowTheProgramEndedAndCanStartAgain) {
  HostedProgram peer("unit_peer");
  QSignalSpy ended(&peer, &unit::UnitHost::Ended);
  peer.SetParam(kPeerCrash);
  ASSERT_TRUE(WaitFor([&] { return ended.size() == 1; }));
  EXPECT_FALSE(peer.IsRunning());

  ASSERT_TRUE(peer.Start("unit_peer"));
  peer.SetParam(kPeerQuit, 7);
  ASSERT_TRUE(WaitFor([&] { return ended.size() == 2; }));
  EXPECT_THAT(peer.NextResult(kPeerQuit), ElementsAre(7)) << "the last result comes before the end";

  ASSERT_TRUE(peer.Start("unit_peer"));
  peer.Stop();
  EXPECT_THAT(ProcessesInHome("unit_peer"), testing::IsEmpty());
  RunEventsFor(std::chrono::milliseconds(20));
  EXPECT_EQ(ended, (QList<QVariantList>{{true}, {false}}));
}

TEST(Unit, AHungProgramBlocksNoHostAndIsKilled) {
  HostedProgram peer("unit_peer");
  peer.SetParam(kPeerHang);
  ASSERT_FALSE(peer.NextResult(kPeerHang).empty());

  const std::vector<float> megabyte(262'144);
  int taken = 0;
  while (taken < 100 && peer.SetArray(0, megabyte)) ++taken;
  EXPECT_LT(taken, 100) << "the backlog is bounded";
  peer.Stop();
  EXPECT_THAT(ProcessesInHome("unit_peer"), testing::IsEmpty());
}

TEST(Unit, NoProgramOutlivesAKilledHost) {
  for (const int command : {0, int{kPeerHang}}) {
    Process host("unit_peer", {QString::number(command)});
    const qint64 hosted = host.ReadLine().toLongLong();
    ASSERT_THAT(ProcessesInHome("unit_peer"), testing::Contains(hosted));
    host.Kill();
    EXPECT_TRUE(WaitFor([] { return ProcessesInHome("unit_peer").isEmpty(); })) << "command " << command;
  }
}

TEST(Unit, AnyValueIsAValidInteger) {
  for (const auto& [value, expected] : {std::pair{-2.9, -2}, {1e300, INT_MAX}, {double{NAN}, 0}}) {
    unit::UnitCommand command;
    command.value = value;
    EXPECT_EQ(command.Integer(), expected);
  }
}

}  // namespace
}  // namespace qelora::test
