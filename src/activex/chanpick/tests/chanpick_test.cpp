#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QSignalSpy>
#include <QTest>
#include <optional>

#include "activex/chanpick/chanpick_ctrl.h"
#include "platform/waiting.h"
#include "support/client/client.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::activex {
namespace {

TEST(Chanpick, FollowsTheServersListAndReportsOnlyTheUsersChoice) {
  test::Rig rig({.inputs = {test::Sine(1000, 1), test::Sine(500, 1)}});
  test::Client client;
  const int second_input = client.WaitForChannel("Sig_1_2");
  CChanpickCtrl picker(client);
  QSignalSpy picks(&picker, &CChanpickCtrl::ChannelPicked);
  picker.show();
  EXPECT_EQ(picker.currentText(), "");
  picker.SetChannel(second_input);
  EXPECT_EQ(picker.currentText(), "Sig_1_2");
  EXPECT_EQ(client.OrderConnected(), 1) << "the control takes no slot";

  std::optional<test::Publisher> publisher(std::in_place, "Фильтр 1", 1000);
  ASSERT_TRUE(test::WaitFor([&] { return picker.findText("Фильтр 1") >= 0; }));
  EXPECT_EQ(picker.currentText(), "Sig_1_2");
  EXPECT_EQ(picks.size(), 0);

  const int published = client.WaitForChannel("Фильтр 1");
  QTest::keyClick(&picker, Qt::Key_Space);
  QTest::keyClick(picker.view(), Qt::Key_End);
  QTest::keyClick(picker.view(), Qt::Key_Return);
  ASSERT_EQ(picks.size(), 1);
  EXPECT_EQ(picks[0][0].toInt(), published);

  publisher.reset();
  ASSERT_TRUE(test::WaitFor([&] { return picker.findText("Фильтр 1") < 0; }));
  EXPECT_EQ(picker.currentText(), "") << "no other channel takes the place of one that has gone";
  EXPECT_EQ(picker.Channel(), published);
  EXPECT_EQ(picks.size(), 1);
}

TEST(Chanpick, GivesTheChannelThatTheUserSawThoughTheListHasJustShifted) {
  const test::Rig rig({.inputs = {test::Dc(0)}});
  test::Client client;
  std::optional<test::Publisher> first(std::in_place, "First", 1000), second(std::in_place, "Second", 1000);
  const test::Publisher third("Third", 1000);
  client.WaitForChannel("Third");
  CChanpickCtrl picker(client);
  QSignalSpy picks(&picker, &CChanpickCtrl::ChannelPicked);
  picker.show();
  const auto pick_second = [&](std::optional<test::Publisher>& leaving, const char* name) {
    QTest::keyClick(&picker, Qt::Key_Space);
    picker.view()->setCurrentIndex(picker.model()->index(picker.findText("Second"), 0));
    leaving.reset();
    // Without the event loop, in which the control would hear of it.
    ASSERT_TRUE(platform::PollUntil([&] { return !client.FindChannelByName(name); }, test::kPatience));
    QTest::keyClick(picker.view(), Qt::Key_Return);
  };
  pick_second(first, "First");
  ASSERT_EQ(picks.size(), 1);
  EXPECT_EQ(picks[0][0].toInt(), client.FindChannelByName("Second"));
  pick_second(second, "Second");
  EXPECT_EQ(picks.size(), 1) << "It has gone, and another one stands in its place.";
}

}  // namespace
}  // namespace qelora::activex
