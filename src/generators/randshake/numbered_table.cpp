#include "generators/randshake/numbered_table.h"

#include <QPushButton>

#include "frame/controls.h"
#include "frame/message_box.h"
#include "generators/randshake/profile.h"

namespace qelora::randshake {

QPushButton* NewEditorButton(QWidget& editor, const QString& text, const QString& name, std::function<void()> action) {
  auto* button = frame::Named(new QPushButton(text), name);
  button->setAutoDefault(false);
  QObject::connect(button, &QPushButton::clicked, &editor, [&editor, action = std::move(action)] {
    for (auto* table : editor.findChildren<frame::CListCtrlEx*>()) table->EndEdit();
    action();
  });
  return button;
}

void AddNumberedRow(frame::CListCtrlEx& table, int number_columns, const QStringList& cells) {
  if (table.rowCount() == kMostRows) {
    const QString refusal = QString("В таблице не может быть больше %1 строк").arg(kMostRows);
    return frame::NewMessageBox(QMessageBox::Warning, table.window(), refusal)->open();
  }
  table.AppendRow(QStringList(number_columns, QString::number(table.rowCount() + 1)) + cells);
}

void DeleteNumberedRow(frame::CListCtrlEx& table, int number_columns) {
  const QModelIndexList selected = table.selectionModel()->selectedRows();
  table.removeRow(selected.isEmpty() ? table.rowCount() - 1 : selected.front().row());
  table.clearSelection();
  for (int row = 0; row < table.rowCount(); ++row) {
    for (int column = 0; column < number_columns; ++column) table.SetText(row, column, QString::number(row + 1));
  }
}

}  // namespace qelora::randshake
