#pragma once

#include <QLabel>
#include <QWidget>

#include "activex/spectrogram/spectrogram_view.h"
#include "viewer/recbrowse/document.h"
#include "viewer/recbrowse/view/cell_grid.h"
#include "viewer/recbrowse/view/formula_edit.h"

namespace qelora::recbrowse {

/// The information lines, the formula of the selected column, and the cells.
class TablePage : public QWidget {
  Q_OBJECT

 public:
  /// With a `spectrogram` the cells are its levels, the newest row first, and cannot be edited.
  TablePage(CRecbrowseDoc& document, const activex::SpectrogramView* spectrogram);
  ~TablePage() override;

  int FirstRow() const;
  /// Makes it the first in view, and selects it.
  void ShowRow(int row);
  void CommitEdits();

 private:
  CellGrid* NewInfoGrid();
  CellGrid* NewDataGrid();
  void AddGridMenu();

  QString TableText(Cell cell) const;
  QString SpectrogramText(Cell cell) const;
  bool IsEditable(Cell cell) const;
  void UpdateScrollRanges();
  void ShowFormula();

  void StoreCell(Cell cell, const QString& text);
  void ApplyFormula();
  void Copy();
  void Paste(void (*paste)(const QMimeData&, Cell, ResultData&));
  void DeleteColumn();

  CRecbrowseDoc& document_;
  const ResultData& data_ = document_.Data();
  const activex::SpectrogramView* spectrogram_;
  CellGrid* info_ = NewInfoGrid();
  CellGrid* grid_ = NewDataGrid();
  QLabel* target_label_ = new QLabel;
  FormulaEdit* formula_ = new FormulaEdit(data_);
  int formula_target_ = kXColumn;
};

}  // namespace qelora::recbrowse
