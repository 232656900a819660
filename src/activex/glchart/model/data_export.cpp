#include "activex/glchart/model/data_export.h"

#include <cmath>

#include "activex/chart/value_text.h"
#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/readouts.h"
#include "activex/glchart/model/x_window.h"
#include "platform/decimal_text.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

/// What stands for a missing value. No spreadsheet takes the copied one for a level.
constexpr QStringView kMissingInFile = u"-3.40282e+038";
constexpr QStringView kMissingInCopy = u"nan";

bool IsVisible(const ChartModel& model, int point) {
  constexpr double kEdgeTolerance = 1e-9;
  const GraphBlock& block = model.block;
  const double x = IsAtCoordinates(block) ? PointX(model, point) : UniformX(block, point);
  const double share = ((HasExponentX(block) ? std::log10(x) : x) - block.Mathlx) / block.Mathdx;
  return share >= -kEdgeTolerance && share <= 1 + kEdgeTolerance;
}

/// X of a point, without what rounding leaves of a zero on the uniform axis.
double RowX(const ChartModel& model, int point) {
  constexpr double kRoundingOfZero = 1e-9;
  const double x = PointX(model, point);
  const bool is_uniform = x == UniformX(model.block, point);
  return is_uniform && std::abs(x) < kRoundingOfZero * XStep(model.block) ? 0 : x;
}

void AddRows(const ChartModel& model, QStringView missing, formats::DtuWriter& writer) {
  const GraphBlock& block = model.block;
  const std::vector<int> curves = model.ShownCurves();
  const QChar separator = platform::UserDecimalSeparator();
  const auto cell = [&](double value) {
    // Adding zero takes the sign from "-0".
    QString text = std::isnan(value) ? missing.toString() : platform::DecimalText(value + 0.0);
    return text.replace(u'.', separator);
  };
  int rows = 0;
  for (int point = 0; point < block.PointCount - 1 && rows < chart::kMostTableRows; ++point) {
    if (!IsVisible(model, point)) continue;
    QString row = block.AltCoords == XMode::kDates ? TimeText(model.store, point) : cell(RowX(model, point));
    for (const int curve : curves) {
      row += u'\t';
      row += cell(model.store.Curve(curve)[point]);
    }
    writer.AddLine(row);
    ++rows;
  }
}

}  // namespace

QString CursorHeader(const ChartModel& model) {
  QString text = platform::ReadField(model.block.Formatxy) + '\n' + CursorXText(model) + '\n';
  for (const int curve : model.ShownCurves()) {
    text += CurveValueText(model.block, curve, model.store.Curve(curve)[model.block.Px]) + '\n';
  }
  return text + '\n';
}

QString BuildDataTable(const ChartModel& model) {
  formats::DtuWriter writer;
  AddRows(model, kMissingInCopy, writer);
  return writer.Text();
}

formats::DtuGraphHeader MakeDtuHeader(const ChartModel& model) {
  const GraphBlock& block = model.block;
  const auto [x_start, x_span] = XWindowAsProperties(model);
  formats::DtuGraphHeader header{
      .type_y_data = static_cast<int>(block.TypeYData),
      .type_x_axis = static_cast<int>(ChosenXScale(block)),
      .type_y_axis = static_cast<int>(block.TypeYAxis),
      .window = {x_start, x_span, block.Mathly, block.Mathdy},
      .background = block.ClrFon,
  };
  for (const int curve : model.ShownCurves()) {
    header.curves.push_back({curve, block.ClrGrf[curve], block.LineWidth[curve]});
  }
  return header;
}

bool SaveDtu(ChartModel& model, const QString& path) {
  formats::DtuWriter writer;
  writer.AddHeader(MakeDtuHeader(model));
  for (QString& comment : std::span(model.comments).first(model.properties.comment_ind + 1)) {
    if (comment.endsWith('\n') || comment.endsWith('\r')) comment.chop(1);
    writer.AddLine(comment);
  }
  AddRows(model, kMissingInFile, writer);
  return writer.Save(path);
}

}  // namespace qelora::glchart
