#pragma once

#include <QStringList>
#include <optional>
#include <vector>

#include "formats/dtu_reader.h"
#include "viewer/recbrowse/data/series.h"

namespace qelora::recbrowse {

enum class XAxisType { kDates, kUniform, kPerPoint };

/// The number of the X column, or of the dates in its place. Y columns count from 1.
inline constexpr int kXColumn = 0;

struct Column {
  int number = kXColumn;
  QString name = {};
  QString unit = {};
  QString formula = {};
  Series<float> values = {};
  std::optional<formats::DtuCurve> look = {};  ///< Empty for the chart's own colours.
  int file_cell = -1;                          ///< Its place in the file's rows; -1 when it is new.
};

struct AppliedFormula {
  int target = kXColumn;
  QString formula;
};

/// Where the graph looks after a refinement: at what the user had selected before it.
struct GraphFocus {
  std::optional<RowRange> selection;
  std::optional<int> cursor;
};

/// A table: columns of numbers over an X column or over dates.
struct ResultData {
  bool HasDates() const { return x_axis_type == XAxisType::kDates; }
  bool IsDateColumn(int number) const { return HasDates() && number == kXColumn; }

  /// Null when there is none.
  const Column* FindColumn(int number) const;
  Column* FindColumn(int number);
  /// Makes the column if need be, which moves the others in memory. Not for the date column.
  Column& ObtainColumn(int number);
  /// False when there is none.
  bool RemoveColumn(int number);
  /// Once the table is as its file has it.
  void NoteFileCells();
  /// One more than the highest number in use.
  int ColumnLimit() const;

  /// Of a column or of the dates; 0 when there is no such column.
  int Length(int number) const;
  int LongestColumn() const;

  /// The X or the date of a row below `Length(kXColumn)`.
  double X(int row) const;
  /// The moment that the row's date stands for.
  double Moment(int row) const { return x_dates[row] + date_lead; }

  XAxisType x_axis_type = XAxisType::kUniform;
  std::vector<Column> columns;  ///< By rising number.
  Series<double> x_dates;       ///< OLE dates.
  double date_lead = 0;         ///< In days: see `formats::kMarkedDateLead`.
  QString x_name;               ///< Of the dates.
  QString x_unit;
  QStringList info_lines;           ///< With the blanks around them that only the file shows.
  formats::DtuGraphSettings graph;  ///< Of the curves only those without a column.
  GraphFocus focus;
  /// All formulas that were computed, in their order.
  std::vector<AppliedFormula> applied_formulas;

  /// What only saving needs: see `formats::DtuTable`.
  bool is_whole = true;
  bool has_nan_texts = false;
  QStringList name_cells;
  QStringList unit_cells;
};

/// "X", "Y1", "Y2" and so on.
QString ColumnHeading(int number);

}  // namespace qelora::recbrowse
