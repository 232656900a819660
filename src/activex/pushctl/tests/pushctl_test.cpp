#include <gtest/gtest.h>

#include <QSignalSpy>

#include "activex/pushctl/pushctl_ctrl.h"
#include "support/input.h"

namespace qelora::activex {
namespace {

TEST(Pushctl, FiresPressAsItsStyleSays) {
  // "v" and "^" are the mouse button going down and up; the digits are what Press carries.
  const struct {
    CPushctlCtrl::Style style;
    bool down;
    const char* story;
  } cases[] = {{CPushctlCtrl::Style::NotFixing, false, "v1^0v1^0"},
               {CPushctlCtrl::Style::Fixing, false, "v1^v^0"},
               {CPushctlCtrl::Style::Fixing, true, "v^0v1^"}};
  for (const auto& [style, down, expected] : cases) {
    CPushctlCtrl button;
    button.SetPressStyle(style);
    button.SetDown(down);
    QSignalSpy clicks(&button, &CPushctlCtrl::Click);
    std::string story;
    QObject::connect(&button, &CPushctlCtrl::Press, [&](bool pressed) { story += pressed ? '1' : '0'; });
    for (int click = 0; click < 2; ++click) {
      story += 'v';
      QTest::mousePress(&button, Qt::LeftButton);
      story += '^';
      QTest::mouseRelease(&button, Qt::LeftButton);
    }
    EXPECT_EQ(story, expected);
    EXPECT_EQ(clicks.size(), 2);
    EXPECT_EQ(button.grab().toImage().pixelColor(button.width() / 2, button.height() - 9), QColor(0, down ? 64 : 0, 0));
  }
}

TEST(Pushctl, TheListAndTheIndexSetTheCaption) {
  CPushctlCtrl button;
  QStringList captions;
  QObject::connect(&button, &CPushctlCtrl::Modify, [&](const QString& caption) { captions << caption; });
  for (const char* item : {"A", "B", "C"}) button.AddString(item);
  button.SetCaption("B");
  button.SetItemIndex(7);
  test::RequestContextMenu(button);
  EXPECT_EQ(test::MenuEntries(), (QStringList{"A", "*B", "C"}));
  ASSERT_TRUE(test::ChooseMenuEntry(2));
  EXPECT_EQ(button.ItemIndex(), 2);
  button.Reset();
  EXPECT_EQ(button.ItemIndex(), -1);
  EXPECT_EQ(captions, (QStringList{"B", "C", ""}));
}

}  // namespace
}  // namespace qelora::activex
