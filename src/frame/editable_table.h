#pragma once

#include <QStringList>
#include <QTableWidget>
#include <map>
#include <optional>

#include "activex/common/number_entry.h"

namespace qelora::frame {

/// A list with shaded odd rows whose cells are edited in place after one click. It knows nothing of what they mean.
/// Enter stores the text and opens the next editable cell; Escape and the loss of focus only store it. An empty text
/// leaves the cell as it was, and so do an unchanged one and one that is no number where a number belongs.
class CListCtrlEx : public QTableWidget {
  Q_OBJECT

 public:
  enum class Editor {
    kNone,  ///< as every column is at first; `cellClicked` still tells of a click
    kText,
    kNumber,  ///< without the unit that may follow it
    kChoice,  ///< a drop-down list
    kOwner,   ///< none of its own: the owner answers `cellClicked`, with a menu for one
  };

  /// In what a list differs from the above.
  struct Options {
    bool edits_on_double_click = false;
    bool edits_empty_cells = true;
    /// When set, Enter and Escape both open the cell so many rows further down; 0 opens none.
    std::optional<int> rows_down_after_edit = {};
    /// A number's "," is stored as ".".
    bool stores_decimal_point = false;
    /// A row has the colour whose number (0x00BBGGRR, from 1000 up) stands in its column 0, else white. Each kind of
    /// column tints it in its own way.
    bool has_row_colors = false;
  };

  explicit CListCtrlEx(const QStringList& captions = {}, QWidget* parent = nullptr);

  void SetOptions(const Options& options);
  void SetColumnEditor(int column, Editor editor, const QStringList& choices = {});
  /// Has a column of texts take only those that fit, as one of numbers does.
  void SetColumnCheck(int column, activex::EntryRule fits);

  /// Adds a row at the end and returns its number.
  int AppendRow(const QStringList& texts);
  void SetText(int row, int column, const QString& text);
  QString Text(int row, int column) const;
  /// A cell as a number, with either decimal separator; 0 when it is none.
  double Number(int row, int column) const;
  void SetCellColor(int row, int column, const QColor& color);
  /// The background of a cell under `Options::has_row_colors`.
  QColor TintedColor(int row, int column) const;

  void BeginEdit(int row, int column);
  /// Closes the open editor, if there is one, and stores its text.
  void EndEdit();

 signals:
  /// The user has stored a text in a cell.
  void CellEdited(int row, int column);

 private:
  class Delegate;

  QTableWidgetItem* Cell(int row, int column);
  Editor EditorOf(int column) const;
  void EditNextCell(int row, int column, int key);

  Options options_;
  std::map<int, Delegate*> delegates_;
};

}  // namespace qelora::frame
