#include "activex/xychart/data_file.h"

#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::xychart {
namespace {

constexpr int kCommentLines = 8;
constexpr int kLongestComment = 199;
constexpr int kColumns = 4;

QString Row(const Points& points, int index, double time) {
  QString row = platform::FormatNumber(u"%f", time);
  for (const AxisId axis : {kX, kY, kZ}) row += '\t' + platform::DecimalText(points[axis][index]);
  return row + '\n';
}

/// Takes the comments over, and returns the lines that follow them.
std::optional<QStringList> ReadHead(Model& model, const QString& path) {
  const auto lines = platform::ReadTextLines(path, platform::TextEncoding::kUtf8);
  if (!lines) return std::nullopt;
  for (int i = 0; i < kCommentLines; ++i) model.comments[i] = lines->value(i).left(kLongestComment);
  return lines->mid(kCommentLines);
}

/// Up to the first word that is no number. "nan" and "inf" are numbers here: older files have either in a gap.
std::vector<float> ReadNumbers(const QStringList& rows) {
  std::vector<float> numbers;
  for (const QString& row : rows) {
    for (const QString& word : row.simplified().split(' ', Qt::SkipEmptyParts)) {
      bool is_number = true;
      const double number = word == u"-nan" ? qQNaN() : word.toDouble(&is_number);
      if (!is_number) return numbers;
      numbers.push_back(static_cast<float>(number));
    }
  }
  return numbers;
}

}  // namespace

bool SaveFile(const Model& model, const QString& path) {
  QString text;
  // A line break in a comment would push the last comment into the table.
  for (int i = 0; i < kCommentLines; ++i) text += QString(model.comments[i]).remove('\r').replace('\n', ' ') + '\n';
  for (int i = model.points.count() - 1; i >= 0; --i) text += Row(model.points, i, -i * model.TimePerPlace());
  return platform::WriteTextFile(path, text, platform::TextEncoding::kUtf8);
}

bool LoadFile(Model& model, const QString& path) {
  const auto rows = ReadHead(model, path);
  if (!rows) return false;
  const std::vector<float> numbers = ReadNumbers(*rows);
  std::vector<float> column(numbers.size() / kColumns);
  model.points.Reset(static_cast<int>(column.size()));
  for (const AxisId axis : {kX, kY, kZ}) {
    for (std::size_t row = 0; row < column.size(); ++row) column[row] = numbers[row * kColumns + 1 + axis];
    model.points.Load(axis, column, /*reversed=*/true);
  }
  model.SetTimeLimits(double{model.time_step} * model.points.length());
  return true;
}

bool LoadFileComments(Model& model, const QString& path) {
  return ReadHead(model, path).has_value();
}

QString ClipboardText(const Model& model) {
  QString text;
  for (const QString& comment : model.comments) {
    if (!comment.isEmpty()) text += comment + '\n';
  }
  const auto& axes = model.axes;
  text += QStringList{axes[kTime].format, axes[kX].format, axes[kY].format, axes[kZ].format}.join('\t') + '\n';
  for (int row = 0, count = model.points.count(); row < count; ++row) {
    const int index = model.left_right ? row : count - 1 - row;
    text += Row(model.points, index, model.TimeOf(index));
  }
  return text;
}

}  // namespace qelora::xychart
