#include "formats/dtu_reader.h"

#include <QBuffer>
#include <QDateTime>
#include <QStringDecoder>
#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "platform/numbers.h"
#include "platform/ole_date.h"
#include "platform/text.h"

namespace qelora::formats {
namespace {

constexpr std::string_view kCellBlanks = " \r";

bool IsDecimalDigit(char character) {
  return character >= '0' && character <= '9';
}

/// Removes and returns the text up to the separator, which goes too.
std::string_view TakeUntil(std::string_view& text, char separator) {
  const std::string_view taken = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(taken.size() + 1, text.size()));
  return taken;
}

/// Removes and returns the next run of characters between blanks; empty when a tab or the end comes first.
std::string_view TakeCellWord(std::string_view& text) {
  const auto is_blank = [](char character) { return character == kCellBlanks[0] || character == kCellBlanks[1]; };
  const auto begin = std::ranges::find_if_not(text, is_blank);
  const auto end =
      std::find_if(begin, text.end(), [&](char character) { return character == '\t' || is_blank(character); });
  text = {end, text.end()};
  return {begin, end};
}

}  // namespace

/// The lines of a table, in an encoding in which digits, tabs and line ends are single bytes. Only a piece of the file
/// is in memory.
class TableLines {
 public:
  TableLines(QIODevice& file, TableVariant variant, const std::function<void(int)>& progress)
      : file_(file), progress_(progress) {
    constexpr std::size_t kSniffedBytes = 4096;
    Load();
    auto encoding = QStringConverter::encodingForData(Ahead());
    const bool has_zeros = Ahead().substr(0, kSniffedBytes).find('\0') != std::string_view::npos;
    if (!encoding && variant == TableVariant::kDtn && has_zeros) encoding = QStringConverter::Utf16LE;
    is_utf8_ = encoding.has_value();
    if (encoding == QStringConverter::Utf8) {
      rest_ = rest_.subspan(3);
    } else if (encoding) {
      const QByteArray all = text_.first(std::ssize(rest_)) + file_.read(end_ - file_.pos());
      text_ = QString(QStringDecoder(*encoding).decode(all)).toUtf8();
      rest_ = {text_.data(), static_cast<std::size_t>(text_.size())};
    }
    FindLineEnd();
  }

  /// A mark or UTF-16 has shown it.
  bool IsUtf8() const { return is_utf8_; }
  bool AtEnd() const { return rest_.empty(); }
  /// Valid until the next one.
  std::string_view Line() const { return Ahead().substr(0, line_size_); }
  /// What is in memory from this line on: enough for any header when it is the first.
  std::string_view Ahead() const { return {rest_.data(), rest_.size()}; }

  void Next() {
    rest_ = rest_.subspan(std::min(line_size_ + 1, rest_.size()));
    FindLineEnd();
  }

  /// From this line on.
  void ReadCommasAsPoints() {
    commas_are_points_ = true;
    PutPoints(rest_);
  }

 private:
  void FindLineEnd() {
    do {
      line_size_ = Ahead().find('\n');
    } while (line_size_ == std::string_view::npos && Load());
    line_size_ = std::min(line_size_, rest_.size());
  }

  /// Reads on behind what is left. False at the end.
  bool Load() {
    const qsizetype left = std::ssize(rest_);
    std::ranges::copy(rest_, text_.data());
    if (text_.size() < 2 * left) text_.resize(2 * left);
    const qint64 wanted = std::min<qint64>(text_.size() - left, end_ - file_.pos());
    const qint64 more = std::max<qint64>(file_.read(text_.data() + left, wanted), 0);
    rest_ = std::span(text_.data(), left + more);
    if (commas_are_points_) PutPoints(rest_.subspan(left));
    if (more > 0 && progress_) progress_(static_cast<int>(100 * file_.pos() / end_));
    if (more < wanted) end_ = file_.pos();
    return more > 0;
  }

  static void PutPoints(std::span<char> text) {
    if (std::string_view(text.data(), text.size()).find(',') == std::string_view::npos) return;
    std::ranges::replace(text, ',', '.');
  }

  static constexpr qsizetype kPieceBytes = 1 << 18;

  QIODevice& file_;
  /// As it was opened: what is written meanwhile may go on in the middle of a line.
  qint64 end_ = file_.size();
  const std::function<void(int)>& progress_;
  QByteArray text_{kPieceBytes, Qt::Uninitialized};
  std::span<char> rest_;  ///< Of the text.
  std::size_t line_size_ = 0;
  bool is_utf8_ = false;
  bool commas_are_points_ = false;
};

namespace {

enum class TableLine { kText, kKeys, kNumbers, kDates };

/// How long the "e-0" of an exponent is at `place`; 0 when there is none.
std::size_t ExponentLength(std::string_view line, std::size_t place) {
  if (place == 0 || !IsDecimalDigit(line[place - 1]) || (line[place] != 'e' && line[place] != 'E')) return 0;
  const std::string_view rest = line.substr(place + 1);
  const std::size_t sign = rest.starts_with('+') || rest.starts_with('-');
  return rest.size() > sign && IsDecimalDigit(rest[sign]) ? sign + 2 : 0;
}

/// Whether the cell holds one number and nothing else, be it beyond the range of a double.
bool IsNumber(std::string_view cell) {
  if (ParseWholeCell(cell)) return true;
  std::string_view word = TakeCellWord(cell);
  if (word.starts_with('+')) word.remove_prefix(1);
  double number = 0;
  const char* end = std::from_chars(word.data(), word.data() + word.size(), number).ptr;
  return !word.empty() && end == word.data() + word.size() && TakeCellWord(cell).empty();
}

/// Whether one of its items has a key that readers know. "#1" and "# 3" are names.
bool HasKeys(std::string_view line) {
  constexpr const char* kKeys[] = {"typexaxis", "typeyaxis", "typeydata", "tydeydata", "xaxistype", "narrowspec",
                                   "osc",       "typeline",  "clrfon",    "mathlx",    "mathdx",    "mathly",
                                   "mathdy",    "ind",       "clrgrf",    "linewidth"};
  while (line.find('#') != line.npos) {
    TakeUntil(line, '#');
    const std::string_view key = line.substr(0, line.find_first_of(" \t\r#"));
    const QByteArrayView word(key.data(), std::ssize(key));
    if (std::ranges::any_of(kKeys, [&](const char* known) { return word.compare(known, Qt::CaseInsensitive) == 0; })) {
      return true;
    }
  }
  return false;
}

/// By the characters of the first cell.
TableLine ClassifyLine(std::string_view line) {
  // Also one with a plus, a missing value, or the logarithm of an axis that starts at 0.
  if (IsNumber(line.substr(0, line.find('\t')))) return TableLine::kNumbers;
  bool number = false;
  bool date = false;
  bool keys = false;
  for (std::size_t i = 0; i < line.size() && line[i] != '\t' && !keys; ++i) {
    if (IsDecimalDigit(line[i]) || line[i] == '.' || line[i] == ',' || line[i] == '-') {
      number = true;
    } else if (line[i] == '/' || line[i] == ':') {
      date = true;
    } else if (line[i] == '#') {
      // After a time, "#250" gives its milliseconds.
      if (!date && !HasKeys(line.substr(i))) return TableLine::kText;
      keys = true;
    } else if (const std::size_t length = ExponentLength(line, i)) {
      i += length - 1;
    } else if (kCellBlanks.find(line[i]) == std::string_view::npos) {
      return TableLine::kText;
    }
  }
  if (number && date) return TableLine::kDates;
  if (keys) return TableLine::kKeys;
  return number || date ? TableLine::kNumbers : TableLine::kText;
}

/// `curve` is the last "ind" met, on this line or an earlier one.
void ParseGraphSettings(const QString& line, DtuGraphSettings& graph, int& curve) {
  constexpr int kMostCurves = 200;
  constexpr int kColorLimit = 0x1000000;
  const std::map<QString, int*> codes{{"typexaxis", &graph.type_x_axis}, {"typeyaxis", &graph.type_y_axis},
                                      {"typeydata", &graph.type_y_data}, {"tydeydata", &graph.type_y_data},
                                      {"narrowspec", &graph.narrowspec}, {"osc", &graph.osc},
                                      {"typeline", &graph.type_line}};
  const std::map<QString, double*> ranges{{"mathlx", &graph.window.x_start},
                                          {"mathdx", &graph.window.x_span},
                                          {"mathly", &graph.window.y_start},
                                          {"mathdy", &graph.window.y_span}};
  double value = 0;
  QString common;
  for (const QString& item : line.split('#').mid(1)) {
    const QString key = item.section(' ', 0, 0).toLower();
    if (key != "ind" && key != "clrgrf" && key != "linewidth") common += '#' + item;
    value = platform::LeadingNumber(item.section(' ', 1).replace(',', '.')).value_or(value);
    const int whole = static_cast<int>(std::clamp<double>(value, -1, kColorLimit));
    if (codes.contains(key)) *codes.at(key) = whole;
    if (ranges.contains(key)) *ranges.at(key) = value;
    if (key == "clrfon" && whole >= 0 && whole < kColorLimit) graph.background = whole;
    if (key == "ind") curve = whole >= 0 && whole < kMostCurves ? whole : 0;
    if (key == "clrgrf") graph.curves[curve].color = whole & (kColorLimit - 1);
    if (key == "linewidth") graph.curves[curve].line_width = whole;
  }
  if (!common.isEmpty()) graph.common_keys << common;
}

/// A chart describes only the curves that it shows, under their indexes among all of its curves.
void MatchCurvesToColumns(DtuTable& table) {
  const qsizetype value_columns = std::ssize(table.columns) - (table.dates.empty() ? 1 : 0);
  const bool one_for_each = std::ssize(table.graph.curves) == value_columns;
  std::map<int, DtuCurve> placed;
  for (auto [index, curve] : table.graph.curves) {
    curve.index = index;
    placed.emplace(one_for_each ? static_cast<int>(placed.size()) : index, curve);
  }
  table.graph.curves = std::move(placed);
}

/// Takes the names and the units off the end of the information lines.
void NameColumns(DtuTable& table) {
  QStringList& lines = table.info_lines;
  if (lines.size() < 2) return;
  // Without rows, as in modalscope's list of figures, these lines are the contents.
  if (table.columns.empty() && table.dates.empty() && !lines.last(2).join("").trimmed().isEmpty()) return;
  // Its other lists have one line of captions.
  const bool has_units = lines[lines.size() - 2].contains('\t') || !lines.last().contains('\t');
  QStringList units = has_units ? lines.takeLast().split('\t') : QStringList();
  QStringList names = lines.takeLast().split('\t');
  table.name_cells = names;
  table.unit_cells = units;
  if (!table.dates.empty()) {
    if (names.size() > 1) table.date_name = names.takeFirst().trimmed();
    if (units.size() > 1) table.date_unit = units.takeFirst().trimmed();
  }
  for (const QStringList& cells : {names, units}) {
    table.is_whole &= cells.mid(std::ssize(table.columns)).join("").trimmed().isEmpty();
  }
  for (qsizetype index = 0; index < std::ssize(table.columns); ++index) {
    table.columns[index].name = names.value(index).trimmed();
    table.columns[index].unit = units.value(index).trimmed();
  }
}

/// A cell of up to fifteen digits and a point, as most are. Both terms of the division are exact, so it rounds as the
/// slower, general conversion does.
std::optional<double> ParsePlainDecimal(std::string_view cell) {
  static constexpr double kPowersOfTen[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6, 1e7,
                                            1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14};
  const bool negative = cell.starts_with('-');
  cell.remove_prefix(negative);
  if (cell.empty() || cell.size() > std::size(kPowersOfTen) || !IsDecimalDigit(cell.front())) return std::nullopt;
  std::int64_t digits = 0;
  std::size_t place = 0;
  const auto take_digits = [&] {
    for (; place < cell.size() && IsDecimalDigit(cell[place]); ++place) digits = 10 * digits + (cell[place] - '0');
  };
  take_digits();
  if (place < cell.size() && cell[place] == '.') ++place;
  const std::size_t decimals = cell.size() - place;
  take_digits();
  if (place < cell.size()) return std::nullopt;
  const double size = static_cast<double>(digits) / kPowersOfTen[decimals];
  return negative ? -size : size;
}

/// "1.#QNAN0", "-1.#IND00" or "1.#INF00", as older Windows programs write what is no finite number.
std::optional<double> ParseWindowsSpecial(std::string_view cell) {
  const bool negative = cell.starts_with('-');
  cell.remove_prefix(negative);
  if (!cell.starts_with("1.#") || cell.size() < 4 || !std::isalpha(std::uint8_t(cell[3]))) return std::nullopt;
  if (!cell.substr(3).starts_with("INF")) return std::numeric_limits<double>::quiet_NaN();
  return negative ? -HUGE_VAL : HUGE_VAL;
}

struct CellValue {
  double value = 0;      ///< Within the range of a float, or infinite, or NaN.
  bool is_whole = true;  ///< The cell holds no more than this.
};

/// The number that a cell begins with. Empty when there is none.
std::optional<CellValue> ReadCellValue(std::string_view cell) {
  constexpr double kMissingBelow = -3.40281e38;
  constexpr double kLargest = std::numeric_limits<float>::max();
  if (cell.starts_with('+')) cell.remove_prefix(1);
  if (const std::optional<double> plain = ParsePlainDecimal(cell)) return CellValue{*plain};
  if (const std::optional<double> special = ParseWindowsSpecial(cell)) return CellValue{*special};
  double number = 0;
  const auto [end, error] = std::from_chars(cell.data(), cell.data() + cell.size(), number);
  const bool is_whole = end == cell.data() + cell.size();
  // "Info" and "nanometres" only begin like numbers.
  const bool is_word = !is_whole && !std::isfinite(number) && std::isalpha(std::uint8_t(*end));
  if (error != std::errc() || is_word) return std::nullopt;
  if (!std::isfinite(number)) return CellValue{number, is_whole};
  if (number < kMissingBelow) return CellValue{std::numeric_limits<double>::quiet_NaN(), is_whole};
  if (std::abs(number) > kLargest) return CellValue{number * HUGE_VAL, false};
  return CellValue{number, is_whole};
}

/// The numbers of "2011/03/05" or "14:07:09.250". None when the word has another shape.
struct DateFields {
  std::array<int, 4> values{};
  std::array<int, 4> digits{};
  std::size_t count = 0;
};

DateFields SplitDateFields(std::string_view word) {
  DateFields fields;
  while (fields.count < fields.values.size() && !word.empty() && IsDecimalDigit(word.front())) {
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), fields.values[fields.count]);
    if (error != std::errc()) return {};
    fields.digits[fields.count++] = static_cast<int>(end - word.data());
    word.remove_prefix(end - word.data());
    if (word.empty()) return fields;
    if (std::string_view("/.-:,").find(word.front()) == std::string_view::npos) break;
    word.remove_prefix(1);
  }
  return {};
}

QDate DateOfFields(const DateFields& fields) {
  constexpr int kLastShortYear = 29;  // Of this century; later ones are of the last.
  const auto [first, month, last, unused] = fields.values;
  if (fields.digits[0] > 2) return {first, month, last};
  return {fields.digits[2] > 2 ? last : last + (last <= kLastShortYear ? 2000 : 1900), month, first};
}

QTime TimeOfFields(const DateFields& fields) {
  const auto [hour, minute, second, fraction] = fields.values;
  return {hour, minute, second, static_cast<int>(fraction * 1000.0 / std::pow(10.0, fields.digits[3]))};
}

struct CellDate {
  double ole_date = 0;
  bool is_date = true;
};

CellDate ReadCellDate(std::string_view cell) {
  constexpr double kNoDate = 0;
  constexpr double kOutOfRange = -1;
  std::optional<QDate> date;
  std::optional<QTime> time;
  for (std::string_view word; !(word = TakeCellWord(cell)).empty();) {
    const DateFields fields = SplitDateFields(word);
    const bool is_time = word.find(':') != std::string_view::npos;
    if (is_time && !time && fields.count >= 2) {
      time = TimeOfFields(fields);
    } else if (!is_time && !date && fields.count == 3) {
      date = DateOfFields(fields);
    } else {
      return {kNoDate, false};
    }
  }
  if ((date && !date->isValid()) || (time && !time->isValid())) return {kOutOfRange, false};
  return {platform::ToOleDate({date.value_or(QDate(1899, 12, 30)), time.value_or(QTime(0, 0)), Qt::UTC}), true};
}

bool HasNumber(std::string_view line) {
  if (IsDecimalDigit(line.front())) return true;
  while (!line.empty()) {
    const std::string_view word = TakeCellWord(line);
    if (ReadCellValue(word)) return true;
    if (line.starts_with('\t')) line.remove_prefix(1);
  }
  return false;
}

bool IsBlank(std::string_view text) {
  return text.find_first_not_of(" \t\r") == std::string_view::npos;
}

class TableRowReader {
 public:
  /// Empty cells above a value take memory, which `file_size` limits.
  TableRowReader(DtuTable& table, bool with_dates, TableVariant variant, std::size_t file_size)
      : table_(table),
        with_dates_(with_dates),
        takes_marks_(variant == TableVariant::kDtu),
        blanks_left_(kBlanksPerByte * file_size) {}

  void Read(std::string_view line) {
    if (IsBlank(line)) return;
    if (!with_dates_ && !HasNumber(line)) {  // A rule or the captions between two lists.
      table_.is_whole = false;
      return;
    }
    if (with_dates_) ReadDate(TakeUntil(line, '\t'));
    // Without dates, blanks separate as well as tabs do, but not in a cell such as "2.01 g" or "50 ± 1%".
    const bool has_tabs = line.find('\t') != std::string_view::npos;
    std::size_t column = 0;
    for (bool filled = false; !line.empty();) {
      const std::string_view word = TakeCellWord(line);
      if (!word.empty()) {
        const std::optional<CellValue> found = ReadCellValue(word);
        table_.is_whole &= found && found->is_whole;
        if (std::exchange(filled, true) && (with_dates_ || (!found && has_tabs))) {
          table_.is_whole = false;
          line.remove_prefix(std::min(line.find('\t'), line.size()));
        } else {
          table_.has_nan_texts |= found && std::isnan(found->value) && !IsDecimalDigit(word.back());
          Store(column, found ? found->value : Missing(column));
          ++column;
        }
      } else if (!line.empty()) {
        line.remove_prefix(1);
        if (!std::exchange(filled, false)) ++column;
      }
    }
    ++row_;
  }

 private:
  static constexpr double kMillisecondInDays = 1.157e-8;
  static constexpr std::size_t kBlanksPerByte = 16;

  void ReadDate(std::string_view cell) {
    if (cell.find_first_not_of(kCellBlanks) == std::string_view::npos) return;
    const bool marked = takes_marks_ && cell.find('#') != std::string_view::npos;
    auto [date, is_date] = ReadCellDate(marked ? TakeUntil(cell, '#') : cell);
    table_.is_whole &= is_date;
    if (marked) {
      int milliseconds = 0;
      const std::string_view word = TakeCellWord(cell);
      std::from_chars(word.data(), word.data() + word.size(), milliseconds);
      date += milliseconds * kMillisecondInDays - kMarkedDateLead;
      table_.has_marked_dates = true;
    }
    table_.dates.resize(row_);
    table_.dates.push_back(date);
  }

  /// What a cell without a number stands for: X has no gaps.
  double Missing(std::size_t column) const {
    return column == 0 && !with_dates_ ? 0 : std::numeric_limits<double>::quiet_NaN();
  }

  /// Empty cells end a column, unless a value follows: that stays in its row.
  void Store(std::size_t column, double value) {
    if (column >= table_.columns.size()) table_.columns.resize(column + 1);
    std::vector<float>& values = table_.columns[column].values;
    if (const std::size_t gap = row_ - values.size(); gap > 0) {
      table_.is_whole = false;
      if (gap > blanks_left_) return;
      blanks_left_ -= gap;
      values.resize(row_, static_cast<float>(Missing(column)));
    }
    values.push_back(static_cast<float>(value));
    if (column > 0 || with_dates_) return;
    table_.exact_x.resize(row_);
    table_.exact_x.push_back(value);
  }

  DtuTable& table_;
  const bool with_dates_;
  const bool takes_marks_;
  std::size_t row_ = 0;
  std::size_t blanks_left_;
};

/// How many words a line has, and 0 when it has a tab.
std::size_t CountWords(std::string_view line) {
  std::size_t count = 0;
  while (!TakeCellWord(line).empty()) ++count;
  return line.empty() ? count : 0;
}

/// The same for a line that has nothing but numbers.
std::size_t CountNumbers(std::string_view line) {
  std::size_t count = 0;
  for (std::string_view word; !(word = TakeCellWord(line)).empty(); ++count) {
    if (!IsNumber(word)) return 0;
  }
  return line.empty() ? count : 0;
}

/// Whether the first cell is "05.03.2011" or "2011-03-05". "1.1.2" may be a point's number, "2019.1.2" a version, and
/// "12-05-1234" an article.
bool BeginsWithDay(std::string_view line) {
  const std::string_view cell = TakeUntil(line, '\t');
  std::string_view rest = cell;
  const auto [values, digits, count] = SplitDateFields(TakeCellWord(rest));
  const bool is_year_first = digits == std::array{4, 2, 2, 0};
  const int century = values[is_year_first ? 0 : 2] / 100;
  return (is_year_first || digits == std::array{2, 2, 4, 0}) && (century == 19 || century == 20) && IsTableDate(cell);
}

/// By the lines around it too, where a row could also be a text: "+7 495 123 45 67" above a table is none of its rows.
TableLine ClassifyHeaderLine(std::string_view previous, std::string_view line, std::string_view rest) {
  const TableLine kind = ClassifyLine(line);
  const std::string_view next = rest.substr(0, rest.find('\n'));
  if (kind == TableLine::kNumbers && BeginsWithDay(line) && (IsBlank(rest) || BeginsWithDay(next))) {
    return TableLine::kDates;
  }
  if (kind != TableLine::kText && kind != TableLine::kKeys) return kind;
  const std::size_t numbers = CountNumbers(line);
  const bool is_row = numbers > 0 && numbers == (IsBlank(rest) ? CountWords(previous) : CountNumbers(next));
  return is_row ? TableLine::kNumbers : kind;
}

/// Goes on to the first row, and returns of what kind it is. `take` is given each line before it.
TableLine PassHeader(TableLines& lines, const std::function<void(std::string_view, TableLine)>& take) {
  const std::size_t rows_after = PlaceOfTableDate(lines.Ahead());
  TableLine kind = TableLine::kText;
  std::string previous;
  for (std::size_t place = 0; !lines.AtEnd(); lines.Next()) {
    const std::string_view line = lines.Line();
    kind = ClassifyHeaderLine(previous, line, lines.Ahead().substr(std::min(line.size() + 1, lines.Ahead().size())));
    previous = line;
    const bool is_row = kind == TableLine::kNumbers || kind == TableLine::kDates;
    if (is_row && place >= rows_after) break;
    place += line.size() + 1;
    take(line, kind);
  }
  return kind;
}

}  // namespace

DtuTable ReadTable(QIODevice& file, TableVariant variant, const std::function<void(int)>& progress) {
  TableLines lines(file, variant, progress);
  DtuTable table;
  int curve = 0;
  bool as_utf8 = lines.IsUtf8() || variant == TableVariant::kDtu;
  const TableLine kind = PassHeader(lines, [&](std::string_view line, TableLine line_kind) {
    // Some programs write unmarked .dtu files in windows-1251. Their titles show it, but not a channel "Т°".
    const QByteArrayView raw(line.data(), std::ssize(line));
    as_utf8 = lines.IsUtf8() || (as_utf8 && raw.isValidUtf8());
    const QString text = (as_utf8 ? QString::fromUtf8(raw) : platform::FromAnsi(raw)).remove('\r');
    if (line_kind == TableLine::kKeys) {
      if (table.graph.common_keys.isEmpty()) table.graph.lines_above_keys = table.info_lines.size();
      ParseGraphSettings(text, table.graph, curve);
    } else {
      table.info_lines << text;
    }
  });

  lines.ReadCommasAsPoints();
  TableRowReader rows(table, kind == TableLine::kDates, variant, file.size());
  for (; !lines.AtEnd(); lines.Next()) rows.Read(lines.Line());

  NameColumns(table);
  MatchCurvesToColumns(table);
  return table;
}

DtuTable ParseTable(QByteArray bytes, TableVariant variant) {
  QBuffer file(&bytes);
  file.open(QIODevice::ReadOnly);
  return ReadTable(file, variant);
}

TableRowTexts::TableRowTexts(QIODevice& file, TableVariant variant)
    : lines_(std::make_unique<TableLines>(file, variant, no_progress_)),
      with_dates_(PassHeader(*lines_, [](std::string_view, TableLine) {}) == TableLine::kDates) {}

TableRowTexts::~TableRowTexts() = default;

std::span<const std::string_view> TableRowTexts::Next() {
  const auto is_row = [this](std::string_view line) { return !IsBlank(line) && (with_dates_ || HasNumber(line)); };
  if (!std::exchange(is_first_, false)) lines_->Next();
  while (!lines_->AtEnd() && !is_row(lines_->Line())) lines_->Next();
  cells_.clear();
  std::string_view line = lines_->Line();
  line = line.substr(0, line.find_last_not_of('\r') + 1);
  if (!with_dates_ && line.find('\t') == std::string_view::npos) {
    for (std::string_view word; !(word = TakeCellWord(line)).empty();) cells_.push_back(word);
    return cells_;
  }
  std::size_t tab = line.find('\t');
  for (; tab != std::string_view::npos; tab = line.find('\t')) cells_.push_back(TakeUntil(line, '\t'));
  cells_.push_back(line);
  return cells_;
}

std::optional<double> ParseWholeCell(std::string_view cell) {
  const std::string_view word = TakeCellWord(cell);
  if (!TakeCellWord(cell).empty()) return std::nullopt;
  std::string with_point;
  const bool has_comma = word.find(',') != std::string_view::npos;
  if (has_comma) std::ranges::replace(with_point = word, ',', '.');
  const std::optional<CellValue> found = ReadCellValue(has_comma ? with_point : word);
  return found && found->is_whole ? std::optional(found->value) : std::nullopt;
}

std::size_t PlaceOfTableDate(std::string_view file) {
  constexpr int kMostLines = 16;
  constexpr std::string_view kDate = "Дата:";
  constexpr std::string_view kDateInAnsi = "\xC4\xE0\xF2\xE0:";
  std::string_view rest = file;
  std::string_view previous;
  bool has_names = false;
  for (int number = 0; number < kMostLines; ++number) {
    if (rest.starts_with(kDate) || rest.starts_with(kDateInAnsi)) return file.size() - rest.size();
    const std::string_view line = TakeUntil(rest, '\n');
    const TableLine kind = ClassifyLine(line);
    const bool is_row = kind == TableLine::kNumbers || kind == TableLine::kDates;
    if (is_row && line.find('\t') != line.npos) {
      // One such line below a title may be two channels' names.
      const bool is_below_title = !IsBlank(previous) && previous.find('\t') == previous.npos;
      if (!is_below_title || std::exchange(has_names, true)) break;
    }
    previous = line;
  }
  return 0;
}

bool IsTableTextLine(std::string_view line) {
  return ClassifyLine(line) == TableLine::kText;
}

std::optional<float> ParseTableNumber(std::string_view cell) {
  const std::optional<CellValue> found = ReadCellValue(cell);
  return found ? std::optional(static_cast<float>(found->value)) : std::nullopt;
}

double ParseTableDate(std::string_view cell) {
  return ReadCellDate(cell).ole_date;
}

bool IsTableDate(std::string_view cell) {
  return ReadCellDate(cell).is_date;
}

}  // namespace qelora::formats
