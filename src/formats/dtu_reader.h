#pragma once

// Reads the result tables of all programs, .dtu and .dtn. See docs/formats/dtu.md.

#include <QByteArray>
#include <QIODevice>
#include <QStringList>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "formats/dtu_writer.h"

namespace qelora::formats {

/// What the key lines of a header say.
struct DtuGraphSettings {
  int type_x_axis = 0;
  int type_y_axis = 0;
  int type_y_data = 0;
  int narrowspec = 0;
  int osc = 0;
  int type_line = 0;
  std::optional<std::uint32_t> background = {};
  DtuWindow window = {};
  std::map<int, DtuCurve> curves = {};  ///< By the place among the columns of values, from 0.
  QStringList common_keys = {};         ///< As they stand in the file, line by line, without those of the curves.
  qsizetype lines_above_keys = 0;       ///< Lines of text.
};

struct DtuColumn {
  QString name;
  QString unit;
  std::vector<float> values;  ///< NaN where a chart had no value.
};

/// In days. Dates with "#" and milliseconds are this early, so that rounding gives the second in which they lie.
inline constexpr double kMarkedDateLead = 5.787037e-6;

struct DtuTable {
  QStringList info_lines;  ///< With the blanks around them.
  DtuGraphSettings graph;
  /// The first is X, unless there are dates. They need not be equally long.
  std::vector<DtuColumn> columns;
  /// X in full, since a long axis in small steps has more digits than a float. Empty with dates.
  std::vector<double> exact_x;
  std::vector<double> dates;  ///< OLE dates.
  QString date_name;
  QString date_unit;
  bool has_marked_dates = false;

  /// False when the rows hold more than is here, such as texts.
  bool is_whole = true;
  /// Missing values read "nan", and not -3.40282e+038 as the charts write them.
  bool has_nan_texts = false;
  /// The lines of names and of units as they stand in the file: some programs know theirs by an empty last cell.
  QStringList name_cells;
  QStringList unit_cells;
};

enum class TableVariant { kDtu, kDtn };

/// Refuses nothing: a file without rows is all information lines. `progress` is told the percentage now and then.
/// Whether the file could be read to its end is for the caller to ask.
DtuTable ReadTable(QIODevice& file, TableVariant variant, const std::function<void(int)>& progress = {});
DtuTable ParseTable(QByteArray bytes, TableVariant variant);

class TableLines;

/// The rows of a table as they stand in its file, one after the other, for a program that writes them again.
class TableRowTexts {
 public:
  TableRowTexts(QIODevice& file, TableVariant variant);
  ~TableRowTexts();

  /// The cells of the next row with the blanks around them, which are valid until the one after. None after the last.
  std::span<const std::string_view> Next();

 private:
  const std::function<void(int)> no_progress_;
  std::unique_ptr<TableLines> lines_;
  bool with_dates_ = false;
  bool is_first_ = true;
  std::vector<std::string_view> cells_;
};

/// The number in a cell that holds nothing else, with a decimal point or comma.
std::optional<double> ParseWholeCell(std::string_view cell);

/// The place of the measurement's date, which follows the user's own texts: before it a channel "12" is no row. 0 when
/// there is none, or only after rows of several cells.
std::size_t PlaceOfTableDate(std::string_view file);

/// Whether a line of a header would be read as text, and not as keys or as the first row.
bool IsTableTextLine(std::string_view line);

/// The number that a cell begins with, with a decimal point. The charts' missing value is NaN.
std::optional<float> ParseTableNumber(std::string_view cell);

/// The OLE date of "2011/03/05  14:07:09", "05.03.2011 14:07" and the like, or of a date or a time of day alone.
/// 0 for a text that is no date, and -1 for one with a field out of range.
double ParseTableDate(std::string_view cell);
bool IsTableDate(std::string_view cell);

}  // namespace qelora::formats
