#pragma once

#include <QTableWidget>
#include <array>

#include "automation/Filtration/settings.h"

namespace qelora::filtration {

/// The list of the filters: number, name, a live level bar and a summary. A row is red when its source is too slow to
/// be filtered, and else green. One row is always the current one.
class CFilterTable : public QTableWidget {
  Q_OBJECT

 public:
  enum Column { kNumber, kName, kLevel, kSummary };
  using Widths = std::array<std::int32_t, kColumns>;

  CFilterTable();

  /// Emits no signal, though the current row may have to move.
  void SetFilterCount(int count);
  void ShowFilter(int row, const QString& name, const QString& summary, bool is_slow);
  void ShowLevel(int row, double level);

  void Select(int row) { setCurrentCell(row, kNumber); }
  /// Selects the next row whose name holds the text, going round.
  void SelectNextNamed(const QString& text);

  Widths ColumnWidths() const;
  void SetColumnWidths(const Widths& widths);

 signals:
  // About the current row.
  void DeleteAsked();
  void CopyAsked();
  void PasteAsked();

  void SortAsked(bool descending);

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void MarkCurrentRow();

  bool next_sort_descends_ = true;
};

}  // namespace qelora::filtration
