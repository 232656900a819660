#include "frame/editable_table.h"

#include "support/typed_numbers.h"

namespace qelora::frame {
namespace {

class EditableTable : public testing::Test {
 protected:
  EditableTable() {
    table_.SetColumnEditor(1, CListCtrlEx::Editor::kNumber);
    table_.SetColumnEditor(2, CListCtrlEx::Editor::kText);
    table_.AppendRow({"1", "10", "a"});
    table_.AppendRow({"2", "20", "b"});
    table_.resize(400, 200);
    table_.show();
  }

  void ClickCell(int row, int column) {
    QTest::mouseClick(table_.viewport(), Qt::LeftButton, {}, table_.visualItemRect(table_.item(row, column)).center());
  }
  QWidget* Editor() { return table_.indexWidget(table_.currentIndex()); }
  void Enter(const QString& text, Qt::Key last) {
    ASSERT_NE(Editor(), nullptr);
    test::Retype(*Editor(), text);
    QTest::keyClick(Editor(), last);
  }

  CListCtrlEx table_{{"№", "Время", "Имя"}};
  QSignalSpy edited_{&table_, &CListCtrlEx::CellEdited};
};

TEST_F(EditableTable, ACellTakesAWholeNumberOrNothingOfIt) {
  test::ExpectTypedNumbers(-1e6, 1e6, [&](const QString& text) {
    table_.BeginEdit(0, 1);
    Enter(text, Qt::Key_Return);
    return table_.Number(0, 1);
  });
  table_.SetText(0, 1, "0.5  окт./мин");
  table_.BeginEdit(0, 1);
  EXPECT_EQ(static_cast<QLineEdit*>(Editor())->text(), "0.5");
}

TEST_F(EditableTable, ACellThatIsOnlyLookedAtIsNotEdited) {
  table_.SetText(0, 1, "0.5  окт./мин");
  table_.SetColumnEditor(2, CListCtrlEx::Editor::kChoice, {"a", "b"});
  for (const int column : {1, 2}) {
    table_.BeginEdit(0, column);
    ASSERT_NE(Editor(), nullptr);
    table_.EndEdit();
  }
  EXPECT_EQ(table_.Text(0, 1), "0.5  окт./мин");
  EXPECT_TRUE(edited_.isEmpty());
}

TEST_F(EditableTable, EnterWalksThroughTheEditableCells) {
  ClickCell(0, 0);
  EXPECT_EQ(Editor(), nullptr);

  ClickCell(0, 1);
  Enter("-1,5e2", Qt::Key_Return);
  Enter("name", Qt::Key_Return);
  Enter("", Qt::Key_Return);
  Enter("kept", Qt::Key_Escape);

  EXPECT_EQ(Editor(), nullptr);
  EXPECT_EQ(table_.Number(0, 1), -150);
  EXPECT_EQ(table_.Text(0, 2), "name");
  EXPECT_EQ(table_.Text(1, 1), "20");
  EXPECT_EQ(table_.Text(1, 2), "kept");
  EXPECT_EQ(edited_, (QList<QVariantList>{{0, 1}, {0, 2}, {1, 2}}));
}

TEST_F(EditableTable, WithOptionsADoubleClickOpensAFilledCellAndEnterOrEscapeGoDownItsColumn) {
  table_.SetOptions({.edits_on_double_click = true,
                     .edits_empty_cells = false,
                     .rows_down_after_edit = 2,
                     .stores_decimal_point = true});
  table_.AppendRow({"3", "30", ""});
  table_.BeginEdit(2, 2);
  ClickCell(0, 1);
  EXPECT_EQ(Editor(), nullptr);

  QTest::mouseDClick(table_.viewport(), Qt::LeftButton, {}, table_.visualItemRect(table_.item(0, 1)).center());
  Enter("1,25", Qt::Key_Escape);
  Enter("7", Qt::Key_Return);

  EXPECT_EQ(Editor(), nullptr);
  EXPECT_EQ(table_.Text(0, 1), "1.25");
  EXPECT_EQ(edited_, (QList<QVariantList>{{0, 1}, {2, 1}}));
}

TEST_F(EditableTable, RowsArePaintedInTheirColourTintedByColumnAndParity) {
  table_.SetOptions({.has_row_colors = true});
  table_.SetText(0, 0, "16711680");
  table_.SetText(1, 0, "999");
  const QImage picture = table_.viewport()->grab().toImage();
  const auto painted = [&](int row, int column) {
    return picture.pixelColor(table_.visualItemRect(table_.item(row, column)).topRight() + QPoint(-3, 3));
  };
  EXPECT_EQ(painted(0, 1), QColor(242, 0, 255));
  EXPECT_EQ(painted(1, 0), QColor(223, 223, 223));
  EXPECT_EQ(painted(1, 2), QColor(237, 237, 223));
}

TEST_F(EditableTable, AChoiceIsStoredWhenPicked) {
  table_.SetColumnEditor(2, CListCtrlEx::Editor::kChoice, {"a", "b", "c"});
  ClickCell(1, 2);
  ASSERT_NE(Editor(), nullptr);
  QTest::keyClick(Editor(), Qt::Key_Down);
  EXPECT_EQ(table_.Text(1, 2), "c");
  EXPECT_EQ(edited_.size(), 1);
}

}  // namespace
}  // namespace qelora::frame
