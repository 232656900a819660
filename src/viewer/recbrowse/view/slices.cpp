#include "viewer/recbrowse/view/slices.h"

#include <algorithm>
#include <cmath>

#include "platform/files.h"
#include "platform/numbers.h"
#include "server/pathctl/pathctl.h"
#include "viewer/recbrowse/data/cell_texts.h"
#include "viewer/recbrowse/data/series.h"

namespace qelora::recbrowse {
namespace {

using activex::SpectrogramView;
using platform::FormatNumbers;

/// The cells of an axis from `start` to `start + span`, both counted from the first cell.
RowRange CellsInView(double start, double span, double step, int count) {
  constexpr double kRoundingSteps = 1e-6;
  const auto cell = [&](double at) {
    const double place = at / (step > 0 ? step : 1) + kRoundingSteps;
    return place > 0 ? static_cast<int>(std::min<double>(place, count - 1)) : 0;
  };
  return {cell(start), cell(start + span) - cell(start) + 1};
}

/// Of the cells that were measured; NaN when none was. Decibels are averaged as powers.
class MeanLevel {
 public:
  explicit MeanLevel(const formats::SpectrogramAxis& axis) : in_decibels_(axis.unit.contains("дБ")) {}

  void Include(float level) {
    if (std::isnan(level)) return;
    sum_ += in_decibels_ ? std::pow(10, level / 10.0) : level;
    ++count_;
  }
  double Value() const { return in_decibels_ ? 10 * std::log10(sum_ / count_) : sum_ / count_; }

 private:
  bool in_decibels_;
  double sum_ = 0;
  double count_ = 0;
};

Slice MeanOverTime(const SpectrogramView& view, RowRange columns, const QString& heading) {
  Slice slice{heading, view.Axes().time, view.Axes().level, {}, {}};
  for (int row = 0; row < view.Rows(); ++row) {
    MeanLevel mean(slice.level);
    for (int column = columns.first; column < columns.End(); ++column) mean.Include(view.Cell(column, row));
    slice.coordinates.push_back(row * view.RowStep());
    slice.levels.push_back(mean.Value());
  }
  return slice;
}

Slice MeanOverX(const SpectrogramView& view, RowRange rows, const QString& heading) {
  Slice slice{heading, view.Axes().x, view.Axes().level, {}, {}};
  std::vector<MeanLevel> means(view.Columns(), MeanLevel(slice.level));
  for (int row = rows.first; row < rows.End(); ++row) {
    for (int column = 0; column < view.Columns(); ++column) means[column].Include(view.Cell(column, row));
  }
  for (int column = 0; column < view.Columns(); ++column) {
    slice.coordinates.push_back(view.XOfColumn(column));
    slice.levels.push_back(means[column].Value());
  }
  return slice;
}

}  // namespace

Slice SliceAtX(const SpectrogramView& view) {
  const int column = view.CursorColumn();
  return MeanOverTime(view, {column, 1}, FormatNumbers(u"Срез на частоте %0.2f Гц", {view.XOfColumn(column)}));
}

Slice SliceAtY(const SpectrogramView& view) {
  const int row = view.CursorRow();
  return MeanOverX(view, {row, 1}, FormatNumbers(u"Срез по времени %0.2f с", {row * view.RowStep()}));
}

Slice AverageOverX(const SpectrogramView& view) {
  const double step = (view.XLast() - view.XFirst()) / std::max(view.Columns() - 1, 1);
  const RowRange columns = CellsInView(view.XStart() - view.XFirst(), view.XSpan(), step, view.Columns());
  return MeanOverTime(view, columns,
                      FormatNumbers(u"Усреднение от %0.2f Гц до %0.2f Гц",
                                    {view.XOfColumn(columns.first), view.XOfColumn(columns.End() - 1)}));
}

Slice AverageOverY(const SpectrogramView& view) {
  const RowRange rows = CellsInView(view.TimeStart(), view.TimeSpan(), view.RowStep(), view.Rows());
  return MeanOverX(view, rows,
                   FormatNumbers(u"Усреднение по времени от %0.2f с до %0.2f с",
                                 {rows.first * view.RowStep(), (rows.End() - 1) * view.RowStep()}));
}

bool WriteSlice(const QString& path, const Slice& slice) {
  const QStringList header{slice.heading, "", slice.along.caption + '\t' + slice.level.caption,
                           slice.along.unit + '\t' + slice.level.unit, ""};
  std::string rows;
  for (std::size_t point = 0; point < slice.levels.size(); ++point) {
    AppendFileNumber(rows, slice.coordinates[point]);
    rows += '\t';
    AppendFileNumber(rows, slice.levels[point]);
    rows += '\n';
  }
  return platform::WriteTextFile(path, header.join('\n') + QString::fromStdString(rows), platform::TextEncoding::kUtf8);
}

QString SliceFolder() {
  using pathctl::CPathctlCtrl;
  const QString settings = CPathctlCtrl::Pathctl(pathctl::kInstallLocation) + "myconf.mrs";
  const QStringList lines = platform::ReadTextLines(settings, platform::TextEncoding::kUtf8).value_or(QStringList());
  QStringList named = lines.filter("resspect");
  return named.isEmpty() ? CPathctlCtrl::Pathctl(pathctl::kDirResult) : named.front().remove("resspect = ");
}

}  // namespace qelora::recbrowse
