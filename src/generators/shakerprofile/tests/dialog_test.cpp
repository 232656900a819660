#include <gtest/gtest.h>

#include <QDir>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>

#include "frame/entry_guard.h"
#include "generators/shakerprofile/main_dialog.h"
#include "server/pathctl/suite_files.h"
#include "support/input.h"
#include "support/instrument/running_dialog.h"
#include "support/typed_numbers.h"

namespace qelora::shakerprofile {
namespace {

class ShakerEditor : public testing::Test {
 protected:
  ShakerEditor() { Restart(); }

  void Restart() { dialog_.emplace().show(); }
  frame::CListCtrlEx& List() { return test::Control<frame::CListCtrlEx>(*dialog_, "catalogue"); }
  QPushButton& Button(const QString& text) {
    const QList<QPushButton*> buttons = dialog_->findChildren<QPushButton*>();
    return **std::ranges::find(buttons, text, &QPushButton::text);
  }
  void Press(const QString& text) { Button(text).click(); }
  void DoubleClick(int row, int column) {
    const QPoint place = List().visualItemRect(List().item(row, column)).center();
    QTest::mouseClick(List().viewport(), Qt::LeftButton, {}, place);
    QTest::mouseDClick(List().viewport(), Qt::LeftButton, {}, place);
  }
  void EditCell(int row, int column, const QString& text) {
    DoubleClick(row, column);
    auto* editor = qobject_cast<QLineEdit*>(List().indexWidget(List().currentIndex()));
    ASSERT_NE(editor, nullptr);
    editor->setText(text);
    QTest::keyClick(editor, Qt::Key_Return);
  }

  std::optional<CShakerprofileDlg> dialog_;
};

TEST_F(ShakerEditor, AnEditedCatalogueSurvivesARestartAndGivesTheCurrentShaker) {
  ASSERT_EQ(List().rowCount(), 3);
  EditCell(0, 0, "2000");
  EXPECT_EQ(List().Text(0, 0), " 1000.0");
  EditCell(0, 8, "Большой стенд");
  DoubleClick(0, 7);
  ASSERT_TRUE(test::ChooseMenuEntry(1));
  List().selectRow(1);
  Press("Удалить строку");
  Press("Удалить строку");  // Nothing is selected now.
  Press("Добавить строку");
  Press("Сохранить базу стендов");

  Restart();
  ASSERT_EQ(List().rowCount(), 3);
  EXPECT_EQ(List().Text(1, 8), "Горизонтальный");
  EXPECT_EQ(List().Text(2, 8), "новый стенд");
  List().selectRow(0);
  Press("Выбрать стенд");
  const QString path = pathctl::ConfigPath(shaker::kShakerFile);
  EXPECT_FALSE(QFile::exists(path)) << "the template's shaker is not the user's own";
  Press("Сохранить параметры стенда");
  EXPECT_EQ(shaker::ReadShakerFile(path), (shaker::SHAKERINFO{1000, 12.5, 1.5, 100, 5, 5000, 5, "Гориз.", "Большой"}));
}

TEST_F(ShakerEditor, ANewShakersCellsMayBeFilledFromLeftToRight) {
  Press("Добавить строку");
  const int row = List().rowCount() - 1;
  for (int column = 0; column < 7; ++column) EditCell(row, column, QString::number(column + 1));
  for (int column = 0; column < 7; ++column) EXPECT_EQ(List().Number(row, column), column + 1);
}

TEST_F(ShakerEditor, TakesAWholeNumberOrNothingOfIt) {
  test::ExpectTypedNumbers(1, 900, [&](const QString& text) {
    test::Type(test::Control(*dialog_, "displacement_up"), text);
    Press("Сохранить параметры стенда");
    return shaker::ReadShakerFile(pathctl::ConfigPath(shaker::kShakerFile))->displacement_up_mm;
  });
  test::ExpectTypedNumbers(1, 900, [&](const QString& text) {
    EditCell(0, 0, text);
    return List().Number(0, 0);
  });
}

TEST_F(ShakerEditor, ALimitThatIsNoNumberIsToldOfWhereTheFormerOneWouldBeSaved) {
  frame::EntryGuard guard;
  qApp->installEventFilter(&guard);
  ASSERT_TRUE(QTest::qWaitForWindowActive(&*dialog_));
  const auto click = [&](const QWidget& target) {
    QTest::mouseClick(dialog_->windowHandle(), Qt::LeftButton, {}, target.mapTo(&*dialog_, target.rect().center()));
  };
  const QPushButton& save = Button("Сохранить параметры стенда");
  const auto save_by_menu = [&] {
    for (QAction* entry : dialog_->findChildren<QAction*>()) {
      if (entry->text() == save.text()) entry->trigger();
    }
  };
  const std::function<void()> ends[] = {[&] { click(save); }, save_by_menu,
                                        [&] { click(test::Control(*dialog_, "velocity")); }};
  for (const auto& end_entry : ends) {
    test::Retype(test::Control(*dialog_, "acceleration"), "20 g");
    end_entry();
    auto* message = dialog_->findChild<QMessageBox*>();
    ASSERT_NE(message, nullptr);
    EXPECT_TRUE(message->text().contains("20 g"));
    delete message;
    dialog_->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&*dialog_));
  }
  EXPECT_FALSE(QFile::exists(pathctl::ConfigPath(shaker::kShakerFile)));
  click(save);
  EXPECT_TRUE(QFile::exists(pathctl::ConfigPath(shaker::kShakerFile)));
}

TEST_F(ShakerEditor, ALoweredLimitIsLostNeitherByEnterNorByClosing) {
  const QString path = pathctl::ConfigPath(shaker::kShakerFile);
  const auto answer = [&](QMessageBox::StandardButton button) {
    auto* question = dialog_->findChild<QMessageBox*>();
    ASSERT_NE(question, nullptr);
    question->button(button)->click();
    delete question;
  };
  auto& voltage = test::Control<QLineEdit>(*dialog_, "voltage");
  test::Retype(voltage, "2");
  QTest::keyClick(&voltage, Qt::Key_Return);
  ASSERT_TRUE(dialog_->isVisible());
  dialog_->close();
  answer(QMessageBox::Cancel);
  ASSERT_TRUE(dialog_->isVisible());
  dialog_->close();
  answer(QMessageBox::Save);
  EXPECT_FALSE(dialog_->isVisible());
  EXPECT_EQ(shaker::ReadShakerFile(path)->voltage_v, 2);
  EXPECT_FALSE(QFile::exists(pathctl::ConfigPath(shaker::kCatalogueFile))) << "nothing was changed there";

  Restart();
  EditCell(0, 6, "3");
  dialog_->close();
  answer(QMessageBox::Discard);
  EXPECT_FALSE(dialog_->isVisible());
  Restart();
  dialog_->close();
  EXPECT_FALSE(dialog_->isVisible()) << "without a question";
}

TEST_F(ShakerEditor, AFailedSaveIsReported) {
  const QString path = pathctl::ConfigPath(shaker::kShakerFile);
  ASSERT_TRUE(QDir().mkpath(path));
  Press("Сохранить параметры стенда");
  EXPECT_NE(dialog_->findChild<QMessageBox*>(), nullptr);
}

}  // namespace
}  // namespace qelora::shakerprofile
