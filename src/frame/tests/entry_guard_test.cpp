#include "frame/entry_guard.h"

#include <QDialog>
#include <QMessageBox>
#include <QPushButton>
#include <QSignalSpy>
#include <QVBoxLayout>

#include "activex/common/number_entry.h"
#include "frame/editable_table.h"
#include "frame/spin_box.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::frame {
namespace {

class EntryGuardTest : public testing::Test {
 protected:
  EntryGuardTest() { qApp->installEventFilter(&guard_); }

  void Show(QWidget& window, std::initializer_list<QWidget*> controls) {
    auto* layout = new QVBoxLayout(&window);
    for (QWidget* control : controls) layout->addWidget(control);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
  }
  /// As the desktop tells of it, so that the click moves the focus first.
  void Click(const QWidget& target) {
    QWidget* window = target.window();
    QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, target.mapTo(window, target.rect().center()));
  }
  /// The message about a refused entry, which is closed. Empty when there is none.
  QString TakeMessage(QWidget& window) {
    auto* box = window.findChild<QMessageBox*>();
    const QString text = box ? box->text() : QString();
    delete box;
    window.activateWindow();
    std::ignore = QTest::qWaitForWindowActive(&window);
    return text;
  }

  EntryGuard guard_;
  QWidget main_;
  QDialog dialog_{&main_};
  QPushButton button_{"Применить"};
  QSignalSpy clicks_{&button_, &QPushButton::clicked};
};

TEST_F(EntryGuardTest, ADialogsButtonDoesNothingWithARefusedEntryButTellOfIt) {
  CListCtrlEx table({"g"});
  table.SetColumnEditor(0, CListCtrlEx::Editor::kNumber);
  table.AppendRow({"10"});
  QLineEdit box("10");
  activex::RestrictToNumber(&box);
  SpinBox<QSpinBox> count;
  count.setValue(10);
  Show(dialog_, {&table, &box, &count, &button_});

  const auto edit_cell = [&]() -> QWidget& {
    table.BeginEdit(0, 0);
    return *table.indexWidget(table.currentIndex());
  };
  const struct {
    std::function<QWidget&()> open;
    std::function<QString()> value;
  } entries[] = {{edit_cell, [&] { return table.Text(0, 0); }},
                 {[&]() -> QWidget& { return box; }, [&] { return box.text(); }},
                 {[&]() -> QWidget& { return count; }, [&] { return count.text(); }}};
  for (const auto& [open, value] : entries) {
    clicks_.clear();
    test::Retype(open(), "0.5 g");
    Click(button_);
    EXPECT_TRUE(clicks_.isEmpty());
    EXPECT_EQ(TakeMessage(dialog_), "Недопустимое значение: 0.5 g\nОсталось прежнее.");
    EXPECT_EQ(value(), "10");
    Click(button_);
    EXPECT_EQ(clicks_.size(), 1);

    test::Retype(open(), "7");
    Click(button_);
    EXPECT_EQ(clicks_.size(), 2);
    EXPECT_EQ(value(), "7");
    EXPECT_EQ(TakeMessage(dialog_), "");
    test::Retype(open(), "10");
    Click(button_);
  }

  test::Retype(box, "1/8");
  QTest::keyClick(dialog_.windowHandle(), Qt::Key_Return);
  EXPECT_NE(TakeMessage(dialog_), "") << "Enter would press the dialog's first button";
}

TEST_F(EntryGuardTest, AnEntryThatAnotherWindowEndedIsStillRefused) {
  QLineEdit box("10");
  activex::RestrictToNumber(&box);
  int starts = 0;
  QObject::connect(&button_, &QPushButton::clicked, [&] { starts += !RefuseEntry(); });
  Show(main_, {&button_});
  Show(dialog_, {&box});
  test::Retype(box, "0.5 g");
  main_.activateWindow();
  ASSERT_TRUE(test::WaitFor([&] { return dialog_.findChild<QMessageBox*>(); }));
  Click(button_);
  EXPECT_EQ(starts, 0);
  EXPECT_NE(TakeMessage(dialog_), "");
  Click(button_);
  EXPECT_EQ(starts, 1);
}

TEST_F(EntryGuardTest, ARefusedEntryInAPopupIsToldOfWhenAClickOutsideClosesThat) {
  Show(main_, {&button_});
  auto* popup = new QWidget(&main_, Qt::Popup);
  popup->setAttribute(Qt::WA_DeleteOnClose);
  auto* box = new QLineEdit("10", popup);
  activex::ExpectEntry(box);
  popup->move(500, 400);
  popup->show();
  test::Retype(*box, "0.5 g");
  Click(button_);
  EXPECT_FALSE(QApplication::activePopupWidget());
  EXPECT_TRUE(clicks_.isEmpty());
  EXPECT_EQ(TakeMessage(main_), "Недопустимое значение: 0.5 g\nОсталось прежнее.");
}

TEST_F(EntryGuardTest, AMainWindowsButtonsActAtOnceUnlessTheyStartSomething) {
  QLineEdit box("10");
  activex::RestrictToNumber(&box);
  Show(main_, {&box, &button_});
  test::Retype(box, "60 с");
  Click(button_);
  EXPECT_EQ(clicks_.size(), 1);
  EXPECT_EQ(TakeMessage(main_), "");

  EntryGuard::Hold(button_);
  test::Retype(box, "60 с");
  Click(button_);
  EXPECT_EQ(clicks_.size(), 1);
  EXPECT_NE(TakeMessage(main_), "");

  button_.setCheckable(true);
  button_.setChecked(true);
  test::Retype(box, "60 с");
  Click(button_);
  EXPECT_EQ(clicks_.size(), 2) << "it stops what it started";
}

}  // namespace
}  // namespace qelora::frame
