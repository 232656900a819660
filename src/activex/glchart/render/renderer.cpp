#include "activex/glchart/render/renderer.h"

#include <QPainter>

#include "activex/chart/picture.h"
#include "activex/common/bevel.h"
#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/layout.h"
#include "activex/glchart/model/tool_tips.h"
#include "activex/glchart/render/curve_painter.h"

namespace qelora::glchart {
namespace {

using activex::FromOleColor;

constexpr int kFrameWidth = 2;
constexpr int kTickLength = 4;

void DrawGridAndFrame(const GraphBlock& block, const Scale& x_scale, const Scale& y_scale, QImage& picture) {
  const QRect plot = PlotArea(block);
  const QRgb color = FromOleColor(block.ClrGrd).rgb();
  chart::ScaledCanvas canvas(picture);
  const QRectF edges(plot.topLeft(), plot.bottomRight());
  for (const auto [y, width] : y_scale.lines) canvas.Line({edges.left(), y}, {edges.right(), y}, color, width);
  for (const auto [x, width] : x_scale.lines) canvas.Line({x, edges.top()}, {x, edges.bottom()}, color, width);
  canvas.Frame(plot.adjusted(-1, -1, 0, 0), color, kFrameWidth);
  const QRgb tick_color = block.AltCoords == XMode::kDates ? FromOleColor(block.ClrDig).rgb() : color;
  for (const auto [x, width] : x_scale.ticks) {
    canvas.Line({x, edges.bottom()}, {x, edges.bottom() + kTickLength}, tick_color, width);
  }
}

void DrawCursorLine(const ChartModel& model, QImage& picture) {
  const GraphBlock& block = model.block;
  const double x = Axes(model).PointPixel(block.Px);
  chart::ScaledCanvas(picture, PlotArea(block).adjusted(1, 0, 0, 0))
      .Line({x, 0}, QPointF(x, model.size.height()), FromOleColor(block.ClrCrs).rgb());
}

void DrawLabels(QPainter& painter, std::span<const Label> labels, activex::OleColor color) {
  painter.setPen(FromOleColor(color));
  for (const auto& [origin, text] : labels) painter.drawText(origin, text);
}

void DrawToolTip(QPainter& painter, const ChartModel& model, const ToolTip& tip) {
  const std::optional<QRect> area = MarkerArea(model, tip);
  if (!area) return;
  const QColor color = FromOleColor(model.block.ClrGrf[0]);
  const QRectF marker(*area);
  painter.setPen(Qt::NoPen);
  painter.setBrush(color);
  painter.drawPolygon(QList<QPointF>{marker.topLeft(), marker.center(), marker.topRight()});
  if (!tip.open) return;
  const QFontMetrics metrics = painter.fontMetrics();
  const double radius = metrics.height() / 2.0 + 2;
  QRectF balloon(marker.left(), marker.center().y() + 2, metrics.horizontalAdvance(tip.text) + 2 * radius, 2 * radius);
  balloon.moveRight(std::min(balloon.right(), model.size.width() - 2.0));
  painter.setPen(QPen(color, 2));
  painter.setBrush(FromOleColor(model.block.ClrFon));
  painter.drawRoundedRect(balloon, radius, radius);
  painter.setPen(Qt::black);
  painter.drawText(balloon, Qt::AlignCenter, tip.text);
}

}  // namespace

void Renderer::Render(const ChartModel& model, double pixel_ratio) {
  const GraphBlock& block = model.block;
  chart::FitPicture(picture_, model.size, pixel_ratio);
  if (picture_.isNull()) return;
  const QFont font = LabelFont(block);
  const QFontMetrics metrics(font);
  const Scale x_scale = MakeXScale(model, metrics);
  const Scale y_scale = MakeYScale(model, metrics);

  picture_.fill(FromOleColor(block.ClrFon));
  DrawGridAndFrame(block, x_scale, y_scale, picture_);
  if (block.NumVisiblePoints != 0) {
    columns_.Arrange(model, chart::PixelScale(picture_));
    for (const int curve : model.ShownCurves()) DrawCurve(model, columns_, curve, picture_);
  }
  DrawCursorLine(model, picture_);

  QPainter painter(&picture_);
  if (HasBorder(block)) activex::DrawBevel(painter, QRect(QPoint(), model.size), activex::Relief::kSunken);
  painter.setFont(model.inscription.font);
  DrawLabels(painter, InscriptionLines(model), model.inscription.color);
  painter.setFont(font);
  for (const auto& [label, color] : Readouts(model, metrics)) DrawLabels(painter, {&label, 1}, color);
  DrawLabels(painter, x_scale.labels, block.ClrDig);
  DrawLabels(painter, y_scale.labels, block.ClrDig);
  painter.setRenderHint(QPainter::Antialiasing);
  for (const ToolTip& tip : model.tool_tips) DrawToolTip(painter, model, tip);
}

}  // namespace qelora::glchart
