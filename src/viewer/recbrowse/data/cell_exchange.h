#pragma once

#include <QMimeData>
#include <functional>
#include <memory>
#include <string>

#include "viewer/recbrowse/data/file_kinds.h"
#include "viewer/recbrowse/data/result_data.h"

/// Copying and pasting blocks of cells. The clipboard's formats are in docs/programs/recbrowse.md.
namespace qelora::recbrowse {

/// A row of the data, from 0, and a column's number.
struct Cell {
  int row = 0;
  int column = 0;

  bool operator==(const Cell&) const = default;
};

/// From one corner to the other, both included.
struct CellBlock {
  Cell first;
  Cell last;

  bool Holds(Cell cell) const {
    return cell.row >= first.row && cell.row <= last.row && cell.column >= first.column && cell.column <= last.column;
  }
  bool operator==(const CellBlock&) const = default;
};

/// A number as a user would type it, if a cell can hold it.
std::optional<float> TypedNumber(const QString& text);

/// The block as text with tabs and decimal commas. `append` adds the text of one cell. Null when it was cancelled.
std::unique_ptr<QMimeData> CopyTexts(
    CellBlock block, std::string_view line_end, const std::function<void(std::string&, Cell)>& append,
    const KeepsOn& keeps_on = [](int) { return true; });

/// The rows of the block that hold anything, and with them their X values or dates. Null when it was cancelled.
std::unique_ptr<QMimeData> CopyCells(const ResultData& data, CellBlock block, const KeepsOn& keeps_on);

/// Writes the lines of the text, but for leading headings, from the cell `corner` on. Missing columns are made.
void PasteCells(const QMimeData& clipboard, Cell corner, ResultData& data);

/// Resamples the copied columns onto this table's own X values or dates, with NaN outside the copied range. Of cells
/// that did not come from a viewer it is a plain paste.
void PasteInterpolated(const QMimeData& clipboard, Cell corner, ResultData& data);

}  // namespace qelora::recbrowse
