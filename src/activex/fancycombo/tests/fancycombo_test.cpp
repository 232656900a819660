#include <gtest/gtest.h>

#include <QSignalSpy>

#include "activex/fancycombo/fancycombo_ctrl.h"
#include "support/input.h"

namespace qelora::activex {
namespace {

TEST(Fancycombo, ListsWhatStandsBeforeEachSemicolonAndMarksTheCaption) {
  const struct {
    const char* text;
    QStringList entries;
  } cases[] = {{"A;;B;", {"A", "", "*B"}}, {"A;B", {"A"}}, {"b;", {"b"}}, {"B", {}}};
  for (const auto& [text, entries] : cases) {
    CFancycomboCtrl combo;
    combo.SetTextString(text);
    combo.SetCaption("B");
    QTest::mouseClick(&combo, Qt::LeftButton);
    EXPECT_EQ(test::MenuEntries(), entries) << text;
  }
}

TEST(Fancycombo, AChoiceBecomesTheCaptionAndIsReportedWithItsIndex) {
  CFancycomboCtrl combo;
  QSignalSpy choices(&combo, &CFancycomboCtrl::SelectedItem);
  combo.SetItems({"X; left", "Y", "R&D"});
  QTest::keyClick(&combo, Qt::Key_Space);
  ASSERT_TRUE(test::ChooseMenuEntry(2));
  EXPECT_EQ(combo.Caption(), "R&D");
  ASSERT_EQ(choices.size(), 1);
  EXPECT_EQ(choices[0], (QVariantList{"R&D", 2}));
}

TEST(Fancycombo, ALongCaptionLosesItsMiddle) {
  CFancycomboCtrl combo;
  combo.SetCaption("1234567");
  QStringList shown;
  for (int width = 200; width > 10; --width) {
    combo.resize(width, 24);
    shown << combo.ShownText();
  }
  shown.removeDuplicates();
  EXPECT_EQ(shown, (QStringList{"1234567", "12..56", "1..6", ".."}));
}

}  // namespace
}  // namespace qelora::activex
