#include "activex/entrybox/entrybox_ctrl.h"

#include <gtest/gtest.h>

#include <QDialog>
#include <QPushButton>
#include <QSignalSpy>
#include <QTest>
#include <algorithm>

#include "support/typed_numbers.h"

namespace qelora::activex {
namespace {

class EntryBoxTest : public testing::Test {
 protected:
  QDialog dialog_;
  CEntryboxCtrl box_{&dialog_};
  QSignalSpy changes_{&box_, &CEntryboxCtrl::ValueChanged};
  QSignalSpy commits_{&box_, &CEntryboxCtrl::ValueCommitted};
};

TEST_F(EntryBoxTest, TypingChangesAndEnterCommitsWithoutPressingTheDefaultButton) {
  QPushButton exit(&dialog_);
  exit.setDefault(true);
  QSignalSpy exits(&exit, &QPushButton::clicked);
  dialog_.show();
  test::Retype(box_, "-12,5");
  EXPECT_EQ(box_.Value(), -12.5);
  EXPECT_EQ(changes_.last()[0].toDouble(), -12.5);
  EXPECT_EQ(commits_.size(), 0);
  QTest::keyClick(&box_, Qt::Key_Return);
  EXPECT_EQ(commits_.size(), 1);
  EXPECT_EQ(box_.text(), "-12.5");
  EXPECT_EQ(exits.size(), 0);
}

TEST_F(EntryBoxTest, TheHostSetsAndCorrectsSilently) {
  box_.SetValue(0.1f);
  EXPECT_EQ(box_.text(), "0.1");
  EXPECT_EQ(changes_.size() + commits_.size(), 0);
  QObject::connect(&box_, &CEntryboxCtrl::ValueChanged, [&](double value) { box_.SetValue(std::min(value, 100.0)); });
  test::Retype(box_, "7.05");
  EXPECT_EQ(box_.text(), "7.05");
  test::Retype(box_, "999");
  EXPECT_EQ(box_.Value(), 100);
  EXPECT_EQ(box_.text(), "100");
}

TEST_F(EntryBoxTest, TakesAWholeNumberOrNothingOfIt) {
  test::ExpectTypedNumbers(-1e6, 1e6, [&](const QString& text) {
    test::Retype(box_, text);
    const double typed = box_.Value();
    QTest::keyClick(&box_, Qt::Key_Return);
    EXPECT_EQ(box_.Value(), typed);
    EXPECT_EQ(box_.text().toDouble(), typed);
    return typed;
  });
}

TEST_F(EntryBoxTest, ArrowsStepTheLastDigitAndEscapeTakesBackTyping) {
  box_.SetValue(0.9);
  QTest::keyClick(&box_, Qt::Key_Up);
  QTest::keyClick(&box_, Qt::Key_Up);
  EXPECT_EQ(box_.Value(), 1.1);
  EXPECT_EQ(commits_.size(), 2);
  test::Retype(box_, "55");
  QTest::keyClick(&box_, Qt::Key_Escape);
  EXPECT_EQ(changes_.last()[0].toDouble(), 1.1);
  EXPECT_EQ(box_.text(), "1.1");
}

}  // namespace
}  // namespace qelora::activex
