#pragma once

#include <QStringList>
#include <functional>
#include <vector>

#include "frame/editable_table.h"

/// The lists of the shaker programs.
namespace qelora::shaker {

struct TableColumn {
  QString caption;
  /// In pixels at 96 dpi; a caption that needs more gets it. 0 hides the column.
  int width;
  frame::CListCtrlEx::Editor editor = frame::CListCtrlEx::Editor::kNone;
};

/// A list with tinted columns. A double click edits a cell that is not empty, and Enter goes on so many rows below.
frame::CListCtrlEx* NewTable(const std::vector<TableColumn>& columns, const QString& name, int rows_down = 1);

/// Makes the list hold these rows; its selection and scrolling stay.
void FillTable(frame::CListCtrlEx& table, const std::vector<QStringList>& rows);

/// Opens a menu at the pointer and returns at once. `chosen` gets the index of the entry.
void OpenChoiceMenu(QWidget& owner, const QStringList& entries, const std::function<void(int)>& chosen);

}  // namespace qelora::shaker
