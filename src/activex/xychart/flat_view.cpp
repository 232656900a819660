#include <QPainter>
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "activex/chart/label.h"
#include "activex/chart/picture.h"
#include "activex/chart/ticks.h"
#include "activex/xychart/cursor.h"
#include "activex/xychart/gradient.h"
#include "activex/xychart/renderer.h"

namespace qelora::xychart {
namespace {

using activex::FromOleColor;

constexpr int kCursorAlpha = 128;
constexpr int kFrameWidth = 2;
constexpr int kLabelGap = 4;

/// Turns the values of an axis into the picture's pixels.
class AxisScale {
 public:
  AxisScale(const Axis& axis, int first_pixel, int last_pixel)
      : lower_(axis.lower), first_pixel_(first_pixel), per_unit_((last_pixel - first_pixel) / double{axis.span}) {}

  int operator()(double value) const { return chart::Truncate(first_pixel_ + (value - lower_) * per_unit_); }

 private:
  double lower_;
  double first_pixel_;
  double per_unit_;
};

/// Joins points into a line that breaks off wherever a point lies outside the box.
class Stroke {
 public:
  Stroke(QImage& picture, const QRect& box, int width) : canvas_(picture, box), box_(box), width_(width) {}

  void To(QPoint point, QRgb color) {
    if (point.y() < box_.top() || point.y() > box_.bottom()) {
      left_upwards_ = point.y() < box_.top();
      return End();
    }
    if (point.x() < box_.left() || point.x() > box_.right()) return End();
    if (last_ && last_->x() == point.x()) {
      // Of a dense time plot hundreds of points share a column, which is then drawn once.
      column_ = chart::Union(column_, {std::min(last_->y(), point.y()), std::max(last_->y(), point.y())});
      column_color_ = color;
    } else {
      DrawColumn();
      canvas_.Line(last_.value_or(point), point, color, width_);
    }
    last_ = point;
    drawn_ = true;
  }

  void End() {
    DrawColumn();
    last_.reset();
  }

  /// When no point was inside, shows the edge behind which the curve lies. One that has only gaps lies nowhere.
  void MarkIfUnseen(int from_x, int to_x, QRgb color) {
    if (drawn_ || !left_upwards_) return;
    const int y = *left_upwards_ ? box_.top() + width_ / 2 : box_.bottom();
    canvas_.Line({from_x, y}, {to_x, y}, color, width_);
  }

 private:
  void DrawColumn() {
    if (column_.IsEmpty()) return;
    canvas_.Line({last_->x(), column_.top}, {last_->x(), column_.bottom}, column_color_, width_);
    column_ = {};
  }

  chart::PixelCanvas canvas_;
  const QRect box_;
  const int width_;
  std::optional<QPoint> last_;
  chart::ColumnSpan column_;
  QRgb column_color_ = 0;
  bool drawn_ = false;
  std::optional<bool> left_upwards_;
};

class FlatView {
 public:
  FlatView(const Model& model, QImage& picture)
      : model_(model),
        plane_(model.plane()),
        scale_(picture),
        plot_(model.plot),
        area_(scale_.Rect(plot_)),
        horizontal_(model.axes[plane_.horizontal]),
        vertical_(model.axes[plane_.vertical]),
        x_of_(horizontal_, scale_.Pixel(plot_.left() + 1), scale_.Pixel(plot_.right())),
        y_of_(vertical_, scale_.Pixel(plot_.bottom()), scale_.Pixel(plot_.top() + 1)),
        picture_(picture),
        canvas_(picture),
        painter_(&picture) {
    painter_.setFont(model.Font());
  }

  void DrawGrid() {
    const QRgb ink = FromOleColor(model_.colors.grid).rgb();
    if (model_.grid_flags & kHorizontalLines) {
      for (const auto [value, width] : chart::RuledTicks(vertical_.lower, vertical_.span, plot_.height())) {
        const int rows = scale_.Width(width);
        canvas_.FillRect({area_.left(), y_of_(value) - rows / 2, area_.width(), rows}, ink);
      }
    }
    if (model_.grid_flags & kVerticalLines) {
      for (const auto [value, width] : chart::RuledTicks(horizontal_.lower, horizontal_.span, plot_.width())) {
        canvas_.Line({x_of_(value), area_.top()}, {x_of_(value), area_.bottom()}, ink, scale_.Width(width));
      }
    }
    chart::ScaledCanvas(picture_).Frame(plot_.adjusted(-1, -1, 0, 1), ink, kFrameWidth);
  }

  void DrawLabels() {
    painter_.setPen(FromOleColor(model_.colors.digits));
    if (model_.grid_flags & kHorizontalLines) DrawVerticalAxisLabels();
    if (model_.grid_flags & kVerticalLines) DrawHorizontalAxisLabels();
  }

  void DrawCurve() {
    const int count = model_.points.count();
    if (count < 1) return;
    const Gradient gradient(model_);
    Stroke stroke(picture_, scale_.Rect(plot_.adjusted(1, 1, 0, 0)), scale_.Width(1));
    plane_.IsTimePlot() ? TraceTimePlot(stroke, gradient) : TraceFigure(stroke, gradient);
    stroke.End();
    if (plane_.vertical == kZ) return;
    const auto x_of_place = [this](int index) {
      return x_of_(plane_.IsTimePlot() ? model_.TimeOf(index + 0.5) : index + 0.5);
    };
    stroke.MarkIfUnseen(x_of_place(count - 1), x_of_place(0), gradient[model_.points.length() / 2]);
  }

  void DrawCursor() {
    const std::optional<int> index = ReadCursor(model_);
    if (!index) return;
    const QRgb ink = FromOleColor(model_.colors.cursor, kCursorAlpha).rgba();
    chart::PixelCanvas canvas(picture_, area_);
    const int width = scale_.Width(1);
    if (plane_.IsTimePlot()) {
      const auto [left, right] = std::minmax({x_of_(model_.TimeOf(*index)), x_of_(model_.TimeOf(*index + 1))});
      canvas.FillRect({left, area_.top(), std::max(right - left, width), area_.height()}, ink);
    } else {
      const int x = x_of_(model_.points[plane_.horizontal][*index]);
      const int y = y_of_(model_.points[plane_.vertical][*index]);
      canvas.FillRect({x - width / 2, area_.top(), width, area_.height()}, ink);
      canvas.FillRect({area_.left(), y - width / 2, area_.width(), width}, ink);
    }
    painter_.setPen(FromOleColor(model_.colors.legend));
    chart::DrawLabel(painter_, {plot_.left(), 0, plot_.width(), plot_.top() - 1}, Qt::AlignLeft,
                     ReadoutText(model_, *index));
  }

 private:
  static double LabelStep(const Axis& axis, int pixels) {
    return chart::NiceStep(axis.span, chart::Divisions(pixels, 5), 5);
  }

  int Logical(int pixel) const { return chart::Truncate(pixel / picture_.devicePixelRatio()); }

  /// Leaves out a label that would run into the one below.
  void DrawVerticalAxisLabels() {
    const int height = painter_.fontMetrics().height();
    const double step = LabelStep(vertical_, plot_.height());
    int free_above = std::numeric_limits<int>::max();
    for (const double value : chart::Ticks(vertical_.lower, vertical_.span, step)) {
      const QRect box(0, Logical(y_of_(value)) - height / 2, plot_.left() - kLabelGap, height);
      if (box.top() + painter_.fontMetrics().ascent() > free_above) continue;
      free_above = box.top();
      chart::DrawLabel(painter_, box, Qt::AlignRight, chart::TickLabel(value, step));
    }
  }

  /// Leaves out a label that would touch the one before or be cut by the right edge.
  void DrawHorizontalAxisLabels() {
    const double step = LabelStep(horizontal_, plot_.width());
    int free_from_x = 0;
    for (const double value : chart::Ticks(horizontal_.lower, horizontal_.span, step)) {
      const QString text = chart::TickLabel(value, step);
      const int width = painter_.fontMetrics().horizontalAdvance(text);
      const QRect box(Logical(x_of_(value)) - width / 2, plot_.bottom() + 1, width, kLabelBand);
      if (box.left() < free_from_x || box.right() >= plot_.right()) continue;
      chart::DrawLabel(painter_, box, Qt::AlignLeft, text);
      free_from_x = box.right() + 2 * kLabelGap;
    }
  }

  void TraceTimePlot(Stroke& stroke, const Gradient& gradient) const {
    const Track& values = model_.points[plane_.vertical];
    for (int i = model_.points.count() - 1; i >= 0; --i) {
      Trace(stroke, model_.TimeOf(i + 0.5), values[i], gradient[i]);
    }
  }

  void TraceFigure(Stroke& stroke, const Gradient& gradient) const {
    const Track& x = model_.points[plane_.horizontal];
    const Track& y = model_.points[plane_.vertical];
    for (int i = 0, count = model_.points.count(); i < count; ++i) {
      Trace(stroke, x[i], y[i], gradient[model_.left_right ? i : count - 1 - i]);
    }
  }

  /// A gap is no point beside the plot: it only ends the line.
  void Trace(Stroke& stroke, double x, double y, QRgb color) const {
    std::isnan(x) || std::isnan(y) ? stroke.End() : stroke.To({x_of_(x), y_of_(y)}, color);
  }

  const Model& model_;
  const Plane& plane_;
  const chart::PixelScale scale_;
  const QRect plot_;  ///< In logical pixels, as the painter takes them.
  const QRect area_;  ///< The same in the picture's.
  const Axis& horizontal_;
  const Axis& vertical_;
  const AxisScale x_of_;
  const AxisScale y_of_;
  QImage& picture_;
  chart::PixelCanvas canvas_;
  QPainter painter_;
};

}  // namespace

void DrawFlatView(const Model& model, QImage& picture) {
  FlatView view(model, picture);
  view.DrawGrid();
  view.DrawLabels();
  view.DrawCurve();
  view.DrawCursor();
}

}  // namespace qelora::xychart
