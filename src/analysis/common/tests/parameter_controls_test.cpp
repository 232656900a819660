#include <gtest/gtest.h>

#include <QDialog>
#include <QFocusEvent>
#include <QMessageBox>
#include <QVBoxLayout>

#include "analysis/common/resolution_box.h"
#include "frame/entry_guard.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::analysis {
namespace {

constexpr LengthRules kFast{Transform::kFast, 125'000};
constexpr LengthRules kDiscrete{Transform::kDiscrete, 125'000};

void TypeAndLeave(QComboBox& box, const QString& text) {
  box.show();
  box.setEditText(text);
  QFocusEvent leave(QEvent::FocusOut, Qt::TabFocusReason);
  QCoreApplication::sendEvent(&box, &leave);
}

TEST(NewList, ALongEntryWidensNoWindow) {
  int choice = 0;
  const std::unique_ptr<QComboBox> list(NewList("channel", {"Вход 1", QString(400, u'Щ')}, choice));
  EXPECT_LT(list->sizeHint().width(), 800);
}

TEST(LengthRules, KeepWithinTheRingAndTheTransform) {
  EXPECT_EQ(kFast.Offered(25'000).back(), 65'536);
  EXPECT_EQ(kDiscrete.Offered(25'000).back(), 125'000);
  EXPECT_EQ(kDiscrete.Offered(0.025).back(), 250);
  EXPECT_EQ(kFast.Fit(1000), 512);
  EXPECT_EQ(kFast.Fit(250'000), 65'536);
  EXPECT_EQ(kFast.Fit(-7), 128);
  EXPECT_EQ(kDiscrete.Fit(30), 100);
  EXPECT_EQ(kDiscrete.ForResolution(0, 25'000), 125'000);
}

TEST(ResolutionBox, WhatItShowsKeepsItsExactLength) {
  ResolutionBox box;
  for (const Transform transform : {Transform::kFast, Transform::kDiscrete}) {
    const LengthRules rules{transform, 524'288};
    constexpr double kAwkwardRateHz = 1e6 / 7;
    box.Offer(rules, kAwkwardRateHz, 2000);
    for (int entry = 0; const int length : rules.Offered(kAwkwardRateHz)) {
      box.setCurrentIndex(entry++);
      EXPECT_EQ(box.Length(), length);
    }
  }

  box.Offer(kDiscrete, 25'000, 2000);
  TypeAndLeave(box, "7");
  EXPECT_EQ(box.currentText(), "7.00084");
  EXPECT_EQ(box.Length(), 3571);

  TypeAndLeave(box, "7,5 x");
  EXPECT_EQ(box.Length(), 3571) << "no number";

  box.Offer(kFast, 25'000, 2000);
  box.PreferListed();
  EXPECT_EQ(box.Length(), 4096);
  TypeAndLeave(box, "7");
  EXPECT_EQ(box.currentText(), "12.207");
}

TEST(AveragingTimeBox, TellsOfATimeOutsideItsLimits) {
  const struct {
    const char* typed;
    const char* shown;
    const char* message;
  } cases[] = {{"0,3", "0,3", ""},
               {"2e-1", "2e-1", ""},
               {"2.5.", "1", ""},
               {"0", "0.01", "Усреднение не может быть меньше 0.01 секунды"},
               {"101", "100", "Усреднение не может быть больше 100 секунд"}};
  AveragingTimeBox typed_into(1, 0.01, 100);
  test::ExpectTypedNumbers(0.01, 100, [&](const QString& text) {
    TypeAndLeave(typed_into, text);
    return typed_into.Seconds();
  });
  for (const auto& [typed, shown, message] : cases) {
    AveragingTimeBox box(1, 0.01, 100);
    EXPECT_EQ(box.count(), 17);
    TypeAndLeave(box, typed);
    EXPECT_EQ(box.currentText(), shown);
    const auto* warning = box.findChild<QMessageBox*>();
    EXPECT_EQ(warning ? warning->text() : "", message);
  }
}

TEST(NumberBox, ATextThatIsNoNumberIsRefusedAloud) {
  QDialog dialog;
  auto* resolution = new ResolutionBox;
  resolution->Offer(kFast, 25'000, 4096);
  auto* page = new QVBoxLayout(&dialog);
  for (NumberBox* box : std::initializer_list<NumberBox*>{resolution, new AveragingTimeBox(1, 0.01, 100)}) {
    page->addWidget(box);
    dialog.show();
    dialog.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    const QString before = box->currentText();
    test::Retype(*box, "2,5 s");
    EXPECT_TRUE(frame::RefuseEntry());
    EXPECT_EQ(box->currentText(), before);
    ASSERT_TRUE(test::WaitFor([&] { return dialog.findChild<QMessageBox*>(); }));
    auto* message = dialog.findChild<QMessageBox*>();
    EXPECT_EQ(message->text(), "Недопустимое значение: 2,5 s\nОсталось прежнее.");
    ASSERT_TRUE(test::WaitFor([&] { return message->isVisible(); }));
    delete message;
  }
}

}  // namespace
}  // namespace qelora::analysis
