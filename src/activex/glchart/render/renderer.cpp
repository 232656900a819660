#include "activex/glchart/render/renderer.h"

#include <QPainter>

#include "activex/chart/pixel_canvas.h"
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
  chart::PixelCanvas canvas(picture);
  const auto row = [&](GridLine line) {
    canvas.FillRect({plot.left(), line.pixel - line.width / 2, plot.width(), line.width}, color);
  };
  const auto column = [&](GridLine line) {
    canvas.Line({line.pixel, plot.top()}, {line.pixel, plot.bottom()}, color, line.width);
  };
  std::ranges::for_each(y_scale.lines, row);
  std::ranges::for_each(x_scale.lines, column);
  for (const int y : {plot.top(), plot.bottom()}) row({y, kFrameWidth});
  for (const int x : {plot.left(), plot.right()}) column({x, kFrameWidth});
  const QRgb tick_color = block.AltCoords == XMode::kDates ? FromOleColor(block.ClrDig).rgb() : color;
  for (const auto [x, width] : x_scale.ticks) {
    canvas.Line({x, plot.bottom()}, {x, plot.bottom() + kTickLength}, tick_color, width);
  }
}

void DrawCursorLine(const GraphBlock& block, QImage& picture) {
  const QRect plot = PlotArea(block);
  chart::PixelCanvas(picture, plot.adjusted(1, 0, 0, 0))
      .Line({block.CursorX, plot.top()}, {block.CursorX, plot.bottom()}, FromOleColor(block.ClrCrs).rgb());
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

void Renderer::Render(const ChartModel& model) {
  const GraphBlock& block = model.block;
  if (picture_.size() != model.size) picture_ = QImage(model.size, QImage::Format_RGB32);
  if (picture_.isNull()) return;
  const QFont font = LabelFont(block);
  const QFontMetrics metrics(font);
  const Scale x_scale = MakeXScale(model, metrics);
  const Scale y_scale = MakeYScale(model, metrics);

  picture_.fill(FromOleColor(block.ClrFon));
  DrawGridAndFrame(block, x_scale, y_scale, picture_);
  if (block.NumVisiblePoints != 0) {
    columns_.Arrange(model);
    for (const int curve : model.ShownCurves()) DrawCurve(model, columns_, curve, picture_);
  }
  DrawCursorLine(block, picture_);

  QPainter painter(&picture_);
  if (HasBorder(block)) activex::DrawBevel(painter, picture_.rect(), activex::Relief::kSunken);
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
