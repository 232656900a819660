#pragma once

#include <functional>

#include "generators/common/tables.h"

class QPushButton;

/// What the lists of the two editors have in common.
namespace qelora::randshake {

/// A button that first stores what is being typed into the editor's lists.
QPushButton* NewEditorButton(QWidget& editor, const QString& text, const QString& name, std::function<void()> action);

/// Adds a row of its number, in each of the first `number_columns`, and then the cells. A full list takes none, and
/// the user is told.
void AddNumberedRow(frame::CListCtrlEx& table, int number_columns, const QStringList& cells);
/// Deletes the selected row, or else the last one, and numbers the rest anew.
void DeleteNumberedRow(frame::CListCtrlEx& table, int number_columns);

}  // namespace qelora::randshake
