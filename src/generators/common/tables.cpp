#include "generators/common/tables.h"

#include <QHeaderView>
#include <QMenu>
#include <algorithm>

#include "frame/controls.h"

namespace qelora::shaker {

frame::CListCtrlEx* NewTable(const std::vector<TableColumn>& columns, const QString& name, int rows_down) {
  QStringList captions;
  for (const TableColumn& column : columns) captions << column.caption;
  auto* table = frame::Named(new frame::CListCtrlEx(captions), name);
  table->SetOptions({.edits_on_double_click = true,
                     .edits_empty_cells = false,
                     .rows_down_after_edit = rows_down,
                     .stores_decimal_point = true,
                     .has_row_colors = true});
  table->setWordWrap(false);
  for (int index = 0; const TableColumn& column : columns) {
    const int caption_width = table->horizontalHeader()->sectionSizeHint(index);
    table->setColumnWidth(index, std::max(column.width * table->logicalDpiX() / 96, caption_width));
    table->setColumnHidden(index, column.width == 0);
    table->SetColumnEditor(index++, column.editor);
  }
  return table;
}

void FillTable(frame::CListCtrlEx& table, const std::vector<QStringList>& rows) {
  table.setRowCount(static_cast<int>(rows.size()));
  for (int row = 0; row < table.rowCount(); ++row) {
    for (int column = 0; column < table.columnCount(); ++column) table.SetText(row, column, rows[row].value(column));
  }
}

void OpenChoiceMenu(QWidget& owner, const QStringList& entries, const std::function<void(int)>& chosen) {
  auto* menu = new QMenu(&owner);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  for (int index = 0; index < entries.size(); ++index) menu->addAction(entries[index], &owner, [=] { chosen(index); });
  menu->popup(QCursor::pos());
}

}  // namespace qelora::shaker
