#include "activex/grid/axes.h"

#include <QFontMetrics>
#include <algorithm>
#include <cmath>

#include "activex/chart/ticks.h"

namespace qelora::grid {
namespace {

using chart::Truncate;

constexpr int kGridAlpha = 200;
constexpr int kYTickLength = 3;
constexpr int kXTickLength = 2;
constexpr int kYLabelGap = kYTickLength + 2;

double LabelStep(double span, int length_px) {
  return chart::NiceStep(span, chart::Divisions(length_px, 5), 10);
}

class AxesPainter {
 public:
  AxesPainter(const Model& model, chart::ScaledCanvas& canvas, QPainter& painter)
      : model_(model), window_(model.window), plot_(model.plot), canvas_(canvas), painter_(painter) {}

  void HorizontalLines() {
    for (const auto [value, width] : chart::RuledTicks(window_.bottom, window_.height, plot_.height())) {
      const double y = RowOf(value);
      canvas_.Line(QPointF(plot_.left(), y), QPointF(plot_.right(), y), ink_, width);
    }
  }

  void VerticalLines() {
    for (const double value : chart::Ticks(window_.left, window_.width, LabelStep(window_.width, plot_.width()))) {
      const double x = ColumnOf(value);
      canvas_.Line(QPointF(x, plot_.top()), QPointF(x, Below()), ink_);
    }
  }

  void YLabels() {
    const QFontMetrics metrics = painter_.fontMetrics();
    const double step = LabelStep(window_.height, plot_.height());
    for (const double value : chart::Ticks(window_.bottom, window_.height, step)) {
      const double y = RowOf(value);
      const int top = std::max(Truncate(y) - metrics.height() / 2, plot_.top() - 4);
      canvas_.Line(QPointF(plot_.left() - kYTickLength, y), QPointF(plot_.left(), y), ink_);
      const QString text = chart::TickLabel(value, step);
      painter_.drawText(plot_.left() - kYLabelGap - metrics.horizontalAdvance(text), top + metrics.ascent(), text);
    }
  }

  void UniformXLabels() {
    constexpr int kRoomPerCharacter = 8;
    const double step = LabelStep(window_.width, plot_.width());
    for (const double value : chart::Ticks(window_.left, window_.width, step)) {
      const double x = ColumnOf(value);
      const QString text = chart::TickLabel(value, step);
      if (x + kRoomPerCharacter * text.size() <= plot_.right()) XLabel(x, text);
    }
  }

  void CoordinateLabels() {
    constexpr int kMostMeasured = 200;
    const std::span<const float> coordinates = model_.curves.Coordinates();
    const int size = model_.curves.size();
    const double left = window_.IndexAt(window_.left, size);
    const int first = std::max(Truncate(std::ceil(left)), 0);
    const int last = std::min(Truncate(left + window_.PointsInView(size)), size - 1);

    int widest = 0;
    for (int i = first; i <= last; i += 1 + (last - first) / kMostMeasured) {
      widest = std::max(widest, painter_.fontMetrics().horizontalAdvance(chart::CoordinateLabel(coordinates[i])));
    }
    const double pixels_per_point = plot_.width() / window_.PointsInView(size);
    const int stride = std::max(Truncate(2 * widest / pixels_per_point), 1);
    for (int i = (first + stride - 1) / stride * stride; i <= last; i += stride) {
      XLabel(plot_.left() + (i + 0.5 - left) * pixels_per_point, chart::CoordinateLabel(coordinates[i]).trimmed());
    }
  }

  void Frame() { canvas_.Frame(plot_, ink_); }

 private:
  double ColumnOf(double x) const { return plot_.left() + (x - window_.left) / window_.width * (plot_.width() - 1); }
  double RowOf(double y) const { return plot_.bottom() - (y - window_.bottom) / window_.height * (plot_.height() - 1); }
  int Below() const { return plot_.bottom() + 1; }

  /// Leaves out a label that would touch the one before or be cut by the right edge.
  void XLabel(double x, const QString& text) {
    const QFontMetrics metrics = painter_.fontMetrics();
    const int half_width = metrics.horizontalAdvance(text) / 2;
    if (x - half_width < free_from_x_ || x + half_width > plot_.right()) return;
    free_from_x_ = x + half_width + metrics.averageCharWidth();
    painter_.drawText(QPointF(x - half_width, Below() + kXTickLength + metrics.ascent()), text);
    canvas_.Line(QPointF(x, Below()), QPointF(x, Below() + kXTickLength), ink_);
  }

  const Model& model_;
  const ViewWindow& window_;
  const QRect plot_;
  chart::ScaledCanvas& canvas_;
  QPainter& painter_;
  const QRgb ink_ = activex::FromOleColor(model_.colors.grid, kGridAlpha).rgba();
  double free_from_x_ = 0;
};

}  // namespace

Fonts::Fonts() {
  small.setPointSize(8);
  large.setPointSize(9);
}

int YLabelMargin(const ViewWindow& window, int plot_height, const Fonts& fonts) {
  const QFontMetrics metrics(fonts.small);
  const double step = LabelStep(window.height, plot_height);
  int widest = metrics.horizontalAdvance("00000");
  for (const double value : chart::Ticks(window.bottom, window.height, step)) {
    widest = std::max(widest, metrics.horizontalAdvance(chart::TickLabel(value, step)));
  }
  return widest + kYLabelGap + 2;
}

void DrawAxes(const Model& model, const Fonts& fonts, chart::ScaledCanvas& canvas, QPainter& painter) {
  AxesPainter axes(model, canvas, painter);
  if (!(model.axis_flags & kNoHorizontalLines)) axes.HorizontalLines();
  if (!(model.axis_flags & kNoVerticalLines)) axes.VerticalLines();
  painter.setPen(activex::FromOleColor(model.colors.digits));
  painter.setFont(fonts.small);
  if (model.HasYLabels()) axes.YLabels();
  painter.setFont(fonts.large);
  if (model.HasUniformXLabels()) axes.UniformXLabels();
  // A painter of their own, because these labels do not give way to the uniform ones.
  if (model.UsesOwnCoordinates()) AxesPainter(model, canvas, painter).CoordinateLabels();
  axes.Frame();
}

}  // namespace qelora::grid
