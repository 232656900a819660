#include <QFile>
#include <csignal>

#include "scenario.h"

namespace qelora::test {
namespace {

using testing::Each;
using testing::FloatNear;

TEST(Scan, GoesPastTheFreeNumbersOfPluggableTypesAndChecksTheClocks) {
  std::vector<RigModule> modules;
  const auto add = [&](int type, int number, const char* clock = "command") {
    modules.push_back({.type = type,
                       .serial = 100 + number,
                       .inputs = {Dc(0)},
                       .more_keys = QString(R"("number": %1, "clock": "%2")").arg(number).arg(clock)});
  };
  for (const auto& [type, number] : {std::pair{5, 2}, {10, 16}, {10, 18}, {13, 0}, {15, 66}, {15, 67}})
    add(type, number);
  add(5, 0, "none");
  add(15, 90, "block");
  const Rig rig(modules);
  Client client;

  std::vector<int> ids;
  for (int channel = 0; channel < client.QuanChan(); ++channel) ids.push_back(*client.ChannelId(channel));
  EXPECT_THAT(ids, testing::ElementsAre(5 << 8, 116 << 16 | 10 << 8, 118 << 16 | 10 << 8, 166 << 16 | 15 << 8,
                                        167 << 16 | 15 << 8, 190 << 16 | 15 << 8));
  EXPECT_EQ(CountInJournal("Device not support time reading."), 1);
  EXPECT_EQ(CountInJournal(", Device Time "), 5);
  EXPECT_EQ(CountInJournal(", Delta "), 1);
}

TEST(Unplugging, AChannelKeepsItsPlaceNameAndRingsUntilItsModuleReturns) {
  const RigModule first{.type = 14, .serial = 40'000, .inputs = {Dc(1)}};
  const RigModule second{.type = 15, .inputs = {Dc(2)}};
  const Rig rig({first, second});
  Client client;
  const int id = *client.ChannelId(0);
  EXPECT_LT(id, 0);
  const int rings = client.NullPointer(0, 0);
  const double before_s = client.WaitSeconds(0, 0.1);

  rig.Rewrite(second);
  ASSERT_TRUE(WaitForKind(client, 0, ChannelKind::kGone));
  client.WaitSeconds(1, 0.05);
  EXPECT_THAT(client.ReadNext(1, 100), Each(FloatNear(2000, 0.2f)));
  EXPECT_EQ(client.Commentary(0), "Sig_1_1");
  EXPECT_EQ(client.ChannelId(0), id);
  EXPECT_THAT(client.ReadAt(0, before_s, 100), Each(FloatNear(1000, 0.2f)));

  const QSignalSpy modified(&client, &Client::Modify);
  rig.Rewrite({first, second});
  ASSERT_TRUE(WaitFor([&] { return !modified.empty() && client.Kind(0) == ChannelKind::kAdc; }));
  EXPECT_EQ(client.ChannelId(0), id);
  EXPECT_EQ(client.NullPointer(0, 0), rings);
  EXPECT_GT(client.CurrentTime(0), before_s + 0.5);
  EXPECT_THAT(client.ReadNext(0, 2500), Each(FloatNear(1000, 0.2f)));
  EXPECT_THAT(client.ReadAt(0, before_s, 100), Each(FloatNear(1000, 0.2f))) << "time has moved";
}

TEST(Unplugging, ChannelsThatAreGoneLeaveTheListOnceTheStatusWordIsCleared) {
  const RigModule stays{.type = 15, .inputs = {Dc(2)}};
  const Rig rig({{.type = 14, .inputs = {Dc(1)}}, stays});
  Client client;
  client.SetChannelStatus(-1, 0);
  rig.Rewrite(stays);
  ASSERT_TRUE(WaitFor([&] { return client.QuanChan() == 1; }));
  EXPECT_THAT(client.ReadNext(0, 100), Each(FloatNear(2000, 0.2f)));
}

TEST(Unplugging, TheLastModuleGivesWayToTheDemoAndGetsItsRingsBack) {
  const RigModule module{.inputs = {Dc(1), Dc(2), Dc(3)}};
  const Rig rig(module);
  Client client;
  const int rings = client.NullPointer(2, 0);
  const double before_s = client.WaitSeconds(0, 0.1);

  rig.UnplugAll();
  EXPECT_GT(client.WaitSeconds(client.WaitForChannel("Demo 1"), 0.1), before_s);
  rig.Rewrite(module);
  EXPECT_EQ(client.WaitForChannel("Sig_1_3"), 2);
  EXPECT_EQ(client.NullPointer(2, 0), rings);
  EXPECT_THAT(client.ReadNext(2, 100), Each(FloatNear(3000, 0.2f)));
}

TEST(Unplugging, ANetworkModuleIsFollowedThroughTheLossOfItsLink) {
  const auto module = [](const char* link) {
    return RigModule{.inputs = {Dc(1)}, .more_keys = QString(R"("number": 67, "network": "%1")").arg(link)};
  };
  const Rig rig(module("ready"));
  Client client;
  rig.Rewrite(module("lost"));
  client.WaitForChannel("Demo 1");
  rig.Rewrite(module("ready"));
  EXPECT_THAT(client.ReadNext(client.WaitForChannel("Sig_1_1"), 100), Each(FloatNear(1000, 0.2f)));
}

TEST(Unplugging, TheServerOutlivesTheDeviceHost) {
  const Rig rig({.inputs = {Dc(1)}});
  Client client;
  const QSignalSpy modified(&client, &Client::Modify);
  kill(ProcessesInHome("qxhost").value(0, ServerProcess()), SIGKILL);
  ASSERT_TRUE(WaitFor([&] { return !modified.empty(); }));
  EXPECT_THAT(client.ReadNext(0, 100), Each(FloatNear(1000, 0.2f)));
}

TEST(ChannelLimit, TheListIsCutAndTheUserToldOnceWithoutStoppingTheData) {
  const QString shown = ScratchPath("shown");
  const QString box =
      WriteFile(ScratchPath("bin/zenity"), "#!/bin/sh\necho \"$4\" >> " + shown.toUtf8() + "\nsleep 100\n");
  QFile::setPermissions(box, QFile::ReadOwner | QFile::ExeOwner);
  const QByteArray path = qgetenv("PATH");
  qputenv("PATH", ScratchPath("bin").toUtf8() + ':' + path);
  qputenv("WAYLAND_DISPLAY", "none");
  const Rig rig({.inputs = {Dc(1)}});
  Client client;
  qunsetenv("WAYLAND_DISPLAY");
  qputenv("PATH", path);

  dataport::CDataportCtrl publisher;
  ASSERT_EQ(publisher.ConnectVrtCh(270), 0);
  ASSERT_EQ(publisher.AddVirtualChannel(270, 1), 0);
  EXPECT_EQ(client.QuanChan(), 271);
  EXPECT_EQ(publisher.IdChanVirt(269), 270);
  EXPECT_LT(publisher.IdChanVirt(270), 0);
  EXPECT_THAT(client.ReadNext(0, 100), Each(FloatNear(1000, 0.2f)));
  EXPECT_EQ(CountInJournal("Слишком большое количество каналов"), 1);
  EXPECT_TRUE(WaitFor([&] { return ReadFile(shown) == "Слишком большое количество каналов\n"; }));
}

}  // namespace
}  // namespace qelora::test
