#pragma once

#include <QStringList>
#include <QTableWidget>
#include <map>

namespace qelora::frame {

/// A list with shaded odd rows whose cells are edited in place after one click. It knows nothing of what they mean.
/// Enter stores the text and opens the next editable cell; Escape and the loss of focus only store it. An empty text
/// leaves the cell as it was.
class CListCtrlEx : public QTableWidget {
  Q_OBJECT

 public:
  enum class Editor {
    kNone,  ///< as every column is at first; `cellClicked` still tells of a click
    kText,
    kNumber,  ///< takes only what can become a number, with "." or ","
    kChoice,  ///< a drop-down list
  };

  explicit CListCtrlEx(const QStringList& captions = {}, QWidget* parent = nullptr);

  void SetColumnEditor(int column, Editor editor, const QStringList& choices = {});

  /// Adds a row at the end and returns its number.
  int AppendRow(const QStringList& texts);
  void SetText(int row, int column, const QString& text);
  QString Text(int row, int column) const;
  /// A cell as a number, with either decimal separator; 0 when it is none.
  double Number(int row, int column) const;
  void SetCellColor(int row, int column, const QColor& color);

  void BeginEdit(int row, int column);
  /// Closes the open editor, if there is one, and stores its text.
  void EndEdit();

 signals:
  /// The user has stored a text in a cell.
  void CellEdited(int row, int column);

 private:
  class Delegate;

  QTableWidgetItem* Cell(int row, int column);
  void EditNextCell(int row, int column);

  std::map<int, Delegate*> delegates_;
};

}  // namespace qelora::frame
