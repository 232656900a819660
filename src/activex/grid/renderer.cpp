#include "activex/grid/renderer.h"

#include <QFontMetrics>
#include <algorithm>

#include "activex/grid/texts.h"

namespace qelora::grid {
namespace {

constexpr QSize kSmallestPlot(80, 50);
constexpr int kMostReadoutRows = 3;
constexpr int kReadoutGap = 8;
constexpr int kCursorAlpha = 150;
constexpr int kCurveAlpha = 200;

QRgb Ink(activex::OleColor color, int alpha = 255) {
  return activex::FromOleColor(color, alpha).rgba();
}

}  // namespace

Renderer::Renderer()
    : line_height_(QFontMetrics(fonts_.small).height() + 8),
      left_margin_(QFontMetrics(fonts_.small).horizontalAdvance("00000")) {}

QRect Renderer::LayOut(const Model& model, QSize size) {
  const int text_band = line_height_ - 4;
  const auto plot_below = [&](int top) {
    const int height = std::max(size.height() - top - text_band, kSmallestPlot.height());
    if (model.HasYLabels()) left_margin_ = YLabelMargin(model.window, height, fonts_);
    return QRect(left_margin_, top, std::max(size.width() - left_margin_, kSmallestPlot.width()), height);
  };
  const QRect plot = plot_below(text_band);
  const int rows = PlaceReadout(model, plot.width()).back().row + 1;
  return rows == 1 ? plot : plot_below(rows * line_height_);
}

void Renderer::Render(const Model& model, QSize size, double pixel_ratio) {
  if (size.isEmpty()) return;
  if (chart::FitPicture(picture_, size, pixel_ratio)) picture_.fill(Ink(model.colors.background));
  Wash(model, size);
  chart::ScaledCanvas canvas(picture_);
  QPainter painter(&picture_);
  DrawAxes(model, fonts_, canvas, painter);
  DrawCursor(model);
  for (const int curve : model.curves.Shown()) DrawCurve(model, curve, painter);
  DrawReadout(model, painter);
}

std::vector<Renderer::PlacedText> Renderer::PlaceReadout(const Model& model, int plot_width) const {
  const QFontMetrics metrics(fonts_.large);
  std::vector<PlacedText> placed;
  int x = 0;
  int row = 0;
  for (const auto& [text, color] : Readout(model)) {
    const int width = metrics.horizontalAdvance(text);
    if (!placed.empty() && x + width >= plot_width) {
      if (++row == kMostReadoutRows) break;
      x = 0;
    }
    placed.push_back({text, color, x, row});
    if (width > 0) x += width + kReadoutGap;
  }
  return placed;
}

void Renderer::Wash(const Model& model, QSize size) {
  chart::ScaledCanvas canvas(picture_);
  const QRect& plot = model.plot;
  const QRgb background = Ink(model.colors.background);
  canvas.FillRect(plot.adjusted(0, 0, 0, -1), Ink(model.colors.background, model.wash_alpha));
  canvas.FillRect({0, 0, plot.left(), size.height()}, background);
  canvas.FillRect({0, 0, size.width(), plot.top()}, background);
  canvas.FillRect({0, plot.bottom(), size.width(), size.height()}, background);
}

void Renderer::DrawCursor(const Model& model) {
  constexpr int kNarrowestBandWithGap = 5;
  const CursorBand band = model.Cursor();
  const int gap = band.width >= kNarrowestBandWithGap ? 1 : 0;
  chart::ScaledCanvas(picture_, model.plot.adjusted(1, 1, 0, 0))
      .FillRect({band.column + 1 + gap, model.plot.top(), band.width - gap, model.plot.height()},
                Ink(model.colors.cursor, kCursorAlpha));
}

void Renderer::DrawCurve(const Model& model, int curve, QPainter& painter) {
  const QRgb ink = Ink(model.curves.Style(curve).color, kCurveAlpha);
  const chart::PixelScale scale(picture_);
  Rasterize(model, curve, scale, raster_);
  chart::PixelCanvas(picture_, scale.Rect(model.plot)).FillColumns(raster_.first_x, raster_.columns, ink);
  if (!model.markers) return;
  painter.setPen(QColor::fromRgba(ink));
  painter.setClipRect(model.plot);
  for (const QPointF centre : raster_.markers) painter.drawEllipse(centre / picture_.devicePixelRatio(), 2, 2);
  painter.setClipping(false);
}

void Renderer::DrawReadout(const Model& model, QPainter& painter) const {
  painter.setFont(fonts_.large);
  const int baseline = 1 + painter.fontMetrics().ascent();
  for (const auto& [text, color, x, row] : PlaceReadout(model, model.plot.width())) {
    painter.setPen(activex::FromOleColor(color));
    painter.drawText(model.plot.left() + x, baseline + row * line_height_, text);
  }
}

}  // namespace qelora::grid
