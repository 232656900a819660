#include <gtest/gtest.h>

#include "activex/knobctl/knobctl_ctrl.h"
#include "support/input.h"

namespace qelora::activex {
namespace {

class Knobctl : public testing::Test {
 protected:
  Knobctl() {
    for (const char* item : {"1 s", "2 s", "5 s"}) knob_.AddString(item);
    QObject::connect(&knob_, &CKnobctlCtrl::Modify, [this](const QString& value) { reported_ << value; });
  }

  CKnobctlCtrl knob_;
  QStringList reported_;
};

TEST_F(Knobctl, EveryThirdNotchStepsAndTheEndsHold) {
  test::TurnWheel(knob_, -2);
  EXPECT_TRUE(reported_.isEmpty());
  test::TurnWheel(knob_, -10);
  test::TurnWheel(knob_, 9);
  EXPECT_EQ(reported_, (QStringList{"1 s", "2 s", "5 s", "5 s", "2 s", "1 s", "1 s"}));
}

TEST_F(Knobctl, ThePopupListMarksAndChangesTheSelection) {
  knob_.SetItemIndex(1);
  test::RequestContextMenu(knob_);
  EXPECT_EQ(test::MenuEntries(), (QStringList{"1 s", "*2 s", "5 s"}));
  ASSERT_TRUE(test::ChooseMenuEntry(2));
  EXPECT_EQ(knob_.ItemIndex(), 2);
  knob_.SetItemIndex(3);
  EXPECT_EQ(knob_.ItemIndex(), -1);
  EXPECT_EQ(reported_, (QStringList{"2 s", "5 s", "0.0c"}));
}

TEST_F(Knobctl, SwitchedOffOrWithoutAListItKeepsTheHostsText) {
  knob_.EnaWindow(false);
  test::TurnWheel(knob_, -3);
  test::RequestContextMenu(knob_);
  EXPECT_FALSE(test::OpenMenu());
  knob_.EnaWindow(true);
  knob_.Reset();
  knob_.SetValue("00:12:30");
  test::TurnWheel(knob_, -3);
  EXPECT_EQ(knob_.Value(), "00:12:30");
  EXPECT_TRUE(reported_.isEmpty());
}

}  // namespace
}  // namespace qelora::activex
