#include "activex/glchart/model/data_export.h"

#include <cfloat>
#include <cmath>

#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/readouts.h"
#include "activex/glchart/model/x_window.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

constexpr int kMaxRows = 65500;
constexpr double kMissingInFile = -FLT_MAX;

bool IsVisible(const ChartModel& model, int point) {
  constexpr double kEdgeTolerance = 1e-9;
  const GraphBlock& block = model.block;
  const double x = IsAtCoordinates(block) ? PointX(model, point) : UniformX(block, point);
  const double share = ((HasExponentX(block) ? std::log10(x) : x) - block.Mathlx) / block.Mathdx;
  return share >= -kEdgeTolerance && share <= 1 + kEdgeTolerance;
}

void AddRows(const ChartModel& model, formats::DtuWriter& writer) {
  const GraphBlock& block = model.block;
  const std::vector<int> curves = model.ShownCurves();
  std::vector<double> values(curves.size());
  for (int point = 0; point < std::min(block.PointCount - 1, kMaxRows); ++point) {
    if (!IsVisible(model, point)) continue;
    std::ranges::transform(curves, values.begin(), [&](int curve) {
      const double value = model.store.Curve(curve)[point];
      return std::isnan(value) ? kMissingInFile : value;
    });
    writer.AddRow(block.AltCoords == XMode::kDates
                      ? TimeText(model.store, point)
                      : writer.Cell(PointX(model, point), HasExponentX(block) ? u"%f" : u"%g"),
                  values);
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
  formats::DtuWriter writer(platform::UserDecimalSeparator());
  AddRows(model, writer);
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
  formats::DtuWriter writer(platform::UserDecimalSeparator());
  writer.AddHeader(MakeDtuHeader(model));
  for (QString& comment : std::span(model.comments).first(model.properties.comment_ind + 1)) {
    if (comment.endsWith('\n') || comment.endsWith('\r')) comment.chop(1);
    writer.AddLine(comment);
  }
  AddRows(model, writer);
  return writer.Save(path);
}

}  // namespace qelora::glchart
