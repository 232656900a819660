#include "viewer/recbrowse/data/cell_exchange.h"

#include <QStringList>
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "platform/bytes.h"
#include "platform/numbers.h"
#include "viewer/recbrowse/data/cell_texts.h"

namespace qelora::recbrowse {
namespace {

constexpr char kInfoFormat[] = "MY_INFO_STRUCT";
constexpr char kFloatsFormat[] = "FLOAT_DATA_FIRST_COLUMN";
constexpr char kDatesFormat[] = "DATE_DATA_FIRST_COLUMN";

enum class FirstColumnKind : std::int32_t { kNone = -1, kDates = 0, kFloats = 1 };

struct ClipboardInfo {
  std::int32_t has_first_column = 0;  ///< The text's first field is X.
  FirstColumnKind first_column_kind = FirstColumnKind::kNone;
  std::int32_t count = 0;
};
static_assert(sizeof(ClipboardInfo) == 12);

FirstColumnKind KindOfX(const ResultData& data) {
  return data.HasDates() ? FirstColumnKind::kDates : FirstColumnKind::kFloats;
}

/// The row's X, or the moment that its date stands for: the same in a table with milliseconds and in one without.
double PlaceOf(const ResultData& data, int row) {
  return data.HasDates() ? data.Moment(row) : data.X(row);
}

template <typename Value>
QByteArray PlaceBytes(const ResultData& data, RowRange rows) {
  std::vector<Value> values(rows.count);
  for (int row = rows.first; Value & value : values) value = static_cast<Value>(PlaceOf(data, row++));
  return platform::BytesOf(values).toByteArray();
}

std::string_view ToStringView(QByteArrayView bytes) {
  return {bytes.data(), static_cast<std::size_t>(bytes.size())};
}

/// A number as a user would type it, or a value that is missing or infinite in the table that it comes from.
std::optional<float> PastedNumber(QByteArrayView field) {
  if (const std::optional<float> number = TypedNumber(QString::fromUtf8(field))) return number;
  const std::optional<float> value = formats::ParseTableNumber(ToStringView(field));
  return value && !std::isfinite(*value) ? value : std::nullopt;
}

/// The lines of a pasted text, from the first that begins with a number.
class PastedLines {
 public:
  explicit PastedLines(const QMimeData& clipboard)
      : text_(WithoutReadouts(clipboard.text().toUtf8().replace(',', '.'))), lines_(Split(text_, '\n')) {
    if (lines_.size() > 1) {
      lines_.erase(lines_.begin(), std::ranges::find_if(lines_, [](QByteArrayView line) {
                     return formats::ParseTableNumber(ToStringView(line.trimmed())).has_value();
                   }));
    }
    for (const QByteArrayView field : Fields(0)) filled_ << !field.isEmpty();
  }

  int Count() const { return static_cast<int>(lines_.size()); }

  /// The first line decides which fields are pasted.
  int FieldCount() const { return static_cast<int>(filled_.size()); }
  bool IsPasted(int field) const { return filled_.value(field); }

  std::vector<QByteArrayView> Fields(int line) const {
    std::vector<QByteArrayView> fields = Split(line < Count() ? lines_[line] : QByteArrayView(), '\t');
    for (QByteArrayView& field : fields) field = field.trimmed();
    return fields;
  }

 private:
  /// A chart copies its caption and the cursor's value in each column above its rows, with an empty line between. The
  /// values may be bare numbers, and so may be other texts above a table, which are the user's.
  static QByteArray WithoutReadouts(const QByteArray& text) {
    const qsizetype first_tab = text.indexOf('\t');
    const qsizetype empty_line = first_tab < 0 ? -1 : text.lastIndexOf("\n\n", first_tab);
    if (empty_line < 0) return text;
    const QByteArray rows = text.sliced(empty_line + 2);
    const qsizetype columns = Split(Split(rows, '\n').front().trimmed(), '\t').size();
    const bool has_caption = !PastedNumber(Split(text, '\n').front());
    return has_caption && text.first(empty_line).count('\n') == columns ? rows : text;
  }

  static std::vector<QByteArrayView> Split(QByteArrayView text, char separator) {
    std::vector<QByteArrayView> pieces;
    for (qsizetype end; (end = text.indexOf(separator)) >= 0; text = text.sliced(end + 1)) {
      pieces.push_back(text.first(end));
    }
    pieces.push_back(text);
    return pieces;
  }

  QByteArray text_;
  std::vector<QByteArrayView> lines_;
  QList<bool> filled_;
};

std::vector<double> CopiedX(const QMimeData& clipboard, const ClipboardInfo& info) {
  std::vector<double> x;
  if (info.first_column_kind == FirstColumnKind::kDates) {
    x = platform::VectorFromBytes<double>(clipboard.data(kDatesFormat));
  } else {
    const auto floats = platform::VectorFromBytes<float>(clipboard.data(kFloatsFormat));
    x.assign(floats.begin(), floats.end());
  }
  x.resize(std::clamp<qsizetype>(info.count, 0, std::ssize(x)));
  return x;
}

/// The curve `y` over `x`, which rises, at every X of the table; NaN outside its range.
std::vector<float> Resample(std::span<const double> x, std::span<const float> y, const ResultData& data) {
  std::vector<float> result(data.Length(kXColumn), NAN);
  // The ends of equal axes must meet, though copied numbers have single precision and dates are rounded.
  constexpr double kDateSlackDays = 1e-10;
  const double slack = data.HasDates() ? kDateSlackDays : 0;
  std::size_t above = 0;
  for (int row = 0; row < std::ssize(result); ++row) {
    const double place = data.HasDates() ? PlaceOf(data, row) : static_cast<float>(PlaceOf(data, row));
    const double at = std::max(std::min(place, x.back()), x.front());
    if (!(std::abs(place - at) <= slack && at >= x.front() && at <= x.back())) continue;
    if (above > 0 && x[above - 1] > at) above = 0;
    while (above < x.size() && x[above] <= at) ++above;
    const std::size_t below = above - 1;
    if (above == x.size() || x[below] == at) {
      result[row] = y[below];
    } else {
      result[row] = static_cast<float>(y[below] + (at - x[below]) / (x[above] - x[below]) * (y[above] - y[below]));
    }
  }
  return result;
}

}  // namespace

std::optional<float> TypedNumber(const QString& text) {
  const std::optional<double> number = platform::ParseNumber(text);
  if (!number || std::abs(*number) > std::numeric_limits<float>::max()) return std::nullopt;
  return static_cast<float>(*number);
}

std::unique_ptr<QMimeData> CopyTexts(CellBlock block, std::string_view line_end,
                                     const std::function<void(std::string&, Cell)>& append, const KeepsOn& keeps_on) {
  constexpr std::size_t kPieceBytes = 1 << 20;
  const int rows = block.last.row - block.first.row + 1;
  QByteArray text;  // Which takes half of what a QString does.
  std::string piece;
  for (int row = block.first.row; row <= block.last.row; ++row) {
    if (row > block.first.row) piece += line_end;
    for (int column = block.first.column; column <= block.last.column; ++column) {
      if (column > block.first.column) piece += '\t';
      append(piece, {row, column});
    }
    if (piece.size() < kPieceBytes && row < block.last.row) continue;
    std::ranges::replace(piece, '.', ',');
    const int done = row - block.first.row + 1;
    if (text.isEmpty()) text.reserve(static_cast<qsizetype>(1.1 * static_cast<double>(piece.size()) * rows / done));
    text.append(piece.data(), std::ssize(piece));
    piece.clear();
    if (!keeps_on(static_cast<int>(100.0 * (done - 1) / rows))) return {};
  }
  auto copied = std::make_unique<QMimeData>();
  copied->setData("text/plain", text);
  return copied;
}

std::unique_ptr<QMimeData> CopyCells(const ResultData& data, CellBlock block, const KeepsOn& keeps_on) {
  int longest = 0;
  for (int column = block.first.column; column <= block.last.column; ++column) {
    longest = std::max(longest, data.Length(column));
  }
  block.last.row = std::min(block.last.row, longest - 1);
  const auto append = [&](std::string& text, Cell cell) {
    if (cell.row >= data.Length(cell.column)) return;
    if (data.IsDateColumn(cell.column)) return AppendDate(text, data.Moment(cell.row));
    AppendNumber(text, ShownValue(*data.FindColumn(cell.column), cell.row));
  };
  auto copied = CopyTexts(block, "\r\n", append, keeps_on);
  if (!copied) return {};

  const int x_count = data.Length(kXColumn);
  if (x_count == 0) return copied;
  const RowRange rows{block.first.row, std::max(std::min(block.last.row + 1, x_count) - block.first.row, 0)};
  if (data.HasDates()) {
    copied->setData(kDatesFormat, PlaceBytes<double>(data, rows));
  } else {
    copied->setData(kFloatsFormat, PlaceBytes<float>(data, rows));
  }
  const ClipboardInfo info{block.first.column == kXColumn, KindOfX(data), rows.count};
  copied->setData(kInfoFormat, platform::BytesOf(info).toByteArray());
  return copied;
}

void PasteCells(const QMimeData& clipboard, Cell corner, ResultData& data) {
  const PastedLines lines(clipboard);
  for (int line = 0; line < std::min(lines.Count(), kMostRows - corner.row); ++line) {
    const std::vector<QByteArrayView> fields = lines.Fields(line);
    for (int field = 0; field < std::ssize(fields); ++field) {
      if (!lines.IsPasted(field) || fields[field].isEmpty()) continue;
      if (data.IsDateColumn(corner.column + field)) {
        const std::string_view date = ToStringView(fields[field]);
        if (formats::IsTableDate(date)) {
          data.x_dates.Set(corner.row + line, formats::ParseTableDate(date) - data.date_lead);
        }
      } else if (const std::optional<float> number = PastedNumber(fields[field])) {
        data.ObtainColumn(corner.column + field).values.Set(corner.row + line, *number);
      }
    }
  }
}

void PasteInterpolated(const QMimeData& clipboard, Cell corner, ResultData& data) {
  const auto info = platform::FromBytes<ClipboardInfo>(clipboard.data(kInfoFormat));
  if (info.first_column_kind == FirstColumnKind::kNone) return PasteCells(clipboard, corner, data);
  const std::vector<double> x = CopiedX(clipboard, info);
  if (info.first_column_kind != KindOfX(data) || x.empty() || data.Length(kXColumn) == 0) return;

  const PastedLines lines(clipboard);
  std::vector<std::vector<float>> curves(lines.FieldCount(), std::vector<float>(x.size(), NAN));
  for (int line = 0; line < std::min<qsizetype>(lines.Count(), std::ssize(x)); ++line) {
    const std::vector<QByteArrayView> fields = lines.Fields(line);
    for (int field = 0; field < std::min<int>(lines.FieldCount(), std::ssize(fields)); ++field) {
      curves[field][line] = PastedNumber(fields[field]).value_or(NAN);
    }
  }
  // From the right, so that an X column that is a target changes last.
  for (int field = lines.FieldCount() - 1; field >= (info.has_first_column ? 1 : 0); --field) {
    if (!lines.IsPasted(field) || data.IsDateColumn(corner.column + field)) continue;
    const std::vector<float> resampled = Resample(x, curves[field], data);
    std::vector<float>& target = data.ObtainColumn(corner.column + field).values.Edit();
    target.resize(std::max(target.size(), resampled.size()));
    std::ranges::copy(resampled, target.begin());
  }
}

}  // namespace qelora::recbrowse
