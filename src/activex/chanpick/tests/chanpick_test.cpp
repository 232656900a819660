#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QSignalSpy>
#include <QTest>
#include <optional>

#include "activex/chanpick/chanpick_ctrl.h"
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

}  // namespace
}  // namespace qelora::activex
