#include <gtest/gtest.h>

#include <QDir>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>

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
  void Press(const QString& text) {
    for (QPushButton* button : dialog_->findChildren<QPushButton*>()) {
      if (button->text() == text) return button->click();
    }
    FAIL() << text.toStdString();
  }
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

TEST_F(ShakerEditor, AFailedSaveIsReported) {
  const QString path = pathctl::ConfigPath(shaker::kShakerFile);
  ASSERT_TRUE(QDir().mkpath(path));
  Press("Сохранить параметры стенда");
  EXPECT_NE(dialog_->findChild<QMessageBox*>(), nullptr);
}

}  // namespace
}  // namespace qelora::shakerprofile
