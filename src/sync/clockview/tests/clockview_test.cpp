#include <gmock/gmock.h>

#include <QElapsedTimer>
#include <QFileInfo>
#include <csignal>

#include "support/client/client.h"
#include "support/home.h"
#include "support/input.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/process.h"
#include "support/rig.h"
#include "sync/clockview/main_dialog.h"
#include "sync/clockview/node_icons.h"
#include "sync/clockview/time_view.h"

namespace qelora::clockview {
namespace {

using test::WaitFor;
using testing::ElementsAre;

/// Each name after one dot for each step of its indent.
QStringList Outline(const std::vector<Row>& rows) {
  QStringList lines;
  for (const auto& [node, depth] : rows) lines << QString(depth, '.') + node->name;
  return lines;
}

TEST(FormatElapsed, ShowsOnlyTheUnitsThatItNeeds) {
  const std::pair<double, const char*> cases[] = {{59.75, "59.7"},           {60.25, "01:00.2"}, {3725.5, "01:02:05.5"},
                                                  {90061.5, "1/01:01:01.5"}, {-4, "00.0"},       {NAN, "00.0"}};
  for (const auto& [seconds, text] : cases) EXPECT_EQ(FormatElapsed(seconds), text);
}

TEST(TimeTree, FilesEveryChannelByTheLastThreePartsOfItsGroup) {
  TimeTree tree;
  std::vector<ListedChannel> channels{{"a", ""}, {"b", "pc;dev"}};
  tree.Build(channels);
  EXPECT_THAT(Outline(tree.Rows()), ElementsAre("Мой компьютер", ".Безымянный", "..a", "pc", ".dev", "..b"));

  tree.Rows()[1].node->expanded = false;
  channels.insert(channels.end(), {{"c", "A;B;C;D"}, {"d", "X;B;;C;D"}, {"e", "B;near"}});
  tree.Build(channels);
  EXPECT_THAT(Outline(tree.Rows()), ElementsAre("Мой компьютер", ".Мой компьютер", "..Безымянный", ".pc", "..dev",
                                                "...b", "B", ".B", "..near", "...e", ".C", "..D", "...c", "...d"));
  EXPECT_EQ(tree.Rows()[6].node->channel, 4) << "a server's time is that of the first channel below it";

  channels.assign(271, {"many", "device"});
  tree.Build(channels);
  EXPECT_EQ(tree.Rows().size(), 273u);
  EXPECT_EQ(WindowHeightForRows(40, 1080), 850);
  EXPECT_EQ(WindowHeightForRows(60, 1080), 1080);
}

TEST(Icons, AProgramsChannelsGetItsOwn) {
  const auto icon = [](const QString& name) { return IconPath({.level = Level::kDevice, .name = name, .type = -5}); };
  EXPECT_EQ(QFileInfo(icon("Программа clockview")).fileName(), "qelora-clockview.svg");
  EXPECT_EQ(QFileInfo(icon("Программа filtration")).fileName(), "qelora-Filtration.svg") << "in any letter case";
  EXPECT_EQ(icon("Программа unknown"), ":/icons/device.svg");
}

struct Window : testing::Test {
  Window() { dialog.show(); }

  /// A point on the text of a row of the tree.
  static QPoint Line(int index) { return {200, 20 * (3 + index) + 12}; }
  const Node& NodeOf(int index) const { return *view.Rows().at(index).node; }

  const test::Rig rig{{.inputs = {test::Dc(1), test::Dc(2)}}};
  test::Client client;
  CClockview_Dlg dialog;
  CMyScrollView& view = test::Control<CMyScrollView>(dialog, "times");
};

TEST_F(Window, APublishedChannelAppearsAndCollapsedNodesStaySo) {
  ASSERT_EQ(view.Rows().size(), 4u);
  QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, {30, 20 * 4 + 15});
  ASSERT_EQ(view.Rows().size(), 2u);
  const QString module = NodeOf(1).name;

  QElapsedTimer clock;
  clock.start();
  test::Publisher publisher("far", 100);
  publisher.SetGroupName(0, "A;B;C;D");
  ASSERT_TRUE(WaitFor([&] { return view.Rows().size() > 2; }));
  EXPECT_GE(clock.elapsed(), 1400);
  EXPECT_THAT(Outline(view.Rows()),
              ElementsAre("Мой компьютер", ".Мой компьютер", ".." + module, "B", ".C", "..D", "...far"));
  EXPECT_TRUE(WaitFor([&] { return dialog.frameGeometry().height() == 10 * 20 + 50; }));

  QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, Line(5));
  for (int index = 0; index < 7; ++index) EXPECT_EQ(NodeOf(index).selected, index >= 3 && index <= 5) << index;
  QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, Line(2));
  EXPECT_EQ(view.Rows().size(), 9u);
}

TEST_F(Window, TimesFollowTheServerAndStandStillUnderTheLeftButton) {
  const auto follows = [&] { return std::abs(NodeOf(3).time_s - client.CurrentTime(1)) < 0.5; };
  client.WaitSeconds(1, 1);
  EXPECT_TRUE(WaitFor(follows));
  QTest::mousePress(view.viewport(), Qt::LeftButton, {}, Line(3));
  const QImage held = view.grab().toImage();
  const test::Publisher publisher("far", 100);
  client.WaitSeconds(1, 2);
  EXPECT_FALSE(follows());
  EXPECT_EQ(view.grab().toImage(), held);
  QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, Line(3));
  EXPECT_TRUE(WaitFor(follows));
  EXPECT_TRUE(WaitFor([&] { return view.Rows().size() == 6; }));
}

TEST_F(Window, AnotherServersChannelsGetTheirOwnNamesAlsoWhereTheyAreAsMany) {
  ::kill(static_cast<pid_t>(test::ProcessesInHome("acqserver").at(0)), SIGKILL);
  rig.Rewrite({.serial = 7, .inputs = {test::Dc(1), test::Dc(2)}, .channels = {{"new"}, {"newer"}}});
  // No event is handled meanwhile, as when the window is held up.
  while (client.NumFileUsed(0) != dataport::UseCode::kServerLost) continue;
  client.Disconnect();
  ASSERT_EQ(client.Connect(), 0);
  EXPECT_TRUE(WaitFor([&] { return Outline(view.Rows()).filter("newer").size() == 1; }));
}

TEST_F(Window, TheRightButtonShowsAChannelsFacts) {
  test::Publisher publisher("Скорость", 100, "м/с", 50);
  ASSERT_TRUE(WaitFor([&] { return view.Rows().size() == 6 && dialog.frameGeometry().height() == 9 * 20 + 50; }));
  QTest::mouseClick(view.viewport(), Qt::RightButton, {}, Line(4));
  EXPECT_EQ(test::OpenMenu(), nullptr);
  QTest::mousePress(view.viewport(), Qt::RightButton, {}, Line(5));
  const QStringList facts = test::MenuEntries();
  ASSERT_EQ(facts.size(), 7);
  EXPECT_THAT(facts.first(3), ElementsAre("Канал Скорость (виртуальный)", "Частота дискретизации: 100.000000 Гц",
                                          "Максимальный уровень: 50.000000 (м/с)"));
  EXPECT_EQ(facts[5], "Смещение пост. составляющей: -");
}

TEST(Clockview, RunsOnceAndEndsWithTheServer) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Process first("clockview");
  ASSERT_TRUE(test::Panel().Attach(first.Id()));
  EXPECT_EQ(test::Process("clockview").WaitForExit(), 0);
  ASSERT_TRUE(first.IsRunning());
  ::kill(test::ProcessesInHome("acqserver").at(0), SIGKILL);
  EXPECT_EQ(first.WaitForExit(), 0);
}

}  // namespace
}  // namespace qelora::clockview
