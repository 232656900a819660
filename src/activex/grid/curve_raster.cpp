#include "activex/grid/curve_raster.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "activex/grid/interpolation.h"

namespace qelora::grid {
namespace {

using chart::Truncate;

enum class Shape { kSteps, kLines, kSpline, kBandLimited, kNothing };

constexpr int kThickBit = 8;
/// Below this many points per logical pixel the points are told apart: marked, and joined as the line type says.
constexpr double kSparseDensity = 0.5;
constexpr double kSparsePenWidth = 1.6;
/// Keeps a window that ends on a point's border, give or take rounding, from taking in the next point.
constexpr double kIndexTolerance = 1e-6;

Shape ShapeOf(int line_type) {
  constexpr Shape kShapes[] = {Shape::kSteps,  Shape::kSteps,       Shape::kLines,   Shape::kLines,
                               Shape::kSpline, Shape::kBandLimited, Shape::kNothing, Shape::kNothing};
  return kShapes[line_type % kThickBit];
}

class Rasterizer {
 public:
  Rasterizer(const Model& model, int curve, chart::PixelScale scale, CurveRaster& raster)
      : window_(model.window),
        scale_(scale),
        area_(scale.Rect(model.plot.adjusted(1, 0, 0, 0))),
        bottom_row_(scale.Pixel(model.plot.bottom())),
        rows_per_unit_(scale.Length(model.plot.height() - 1) / window_.height),
        samples_(model.curves.Samples(curve)),
        raster_(raster) {
    const int size = model.curves.size();
    if (model.visible_points >= 0 && model.visible_points < size - 1) samples_ = samples_.first(model.visible_points);
    const double left = window_.IndexAt(window_.left, size);
    const double points_in_view = window_.PointsInView(size);
    density_ = points_in_view / scale.Length(model.plot.width() - 3);
    begin_ = std::max(left, 0.0);
    end_ = std::min<double>(left + points_in_view, samples_.size());
    raster_.first_x = area_.left() + Truncate((begin_ - left) / density_);
  }

  void Trace(Shape shape, bool thick) {
    if (shape == Shape::kNothing || !(end_ - begin_ > kIndexTolerance)) return;
    const bool joined = shape != Shape::kSteps;
    const bool sparse = joined && scale_.Length(density_) < kSparseDensity;
    if (joined) raster_.first_x += Truncate(0.5 / density_);  // A joined point stands in the middle of its cell.

    const double last = std::min<double>(std::max(begin_, end_ - 1), samples_.size() - 1);
    if (joined && density_ < 1) {
      TraceJoined(last, Interpolator(sparse ? shape : Shape::kLines));
    } else {
      TraceSteps();
    }
    if (sparse) PlaceMarkers(last);

    const int width = sparse ? qRound(scale_.Length(kSparsePenWidth)) : scale_.Width(1);
    Embolden(width, (sparse ? width : scale_.Width(2)) + (thick ? scale_.Width(2) : 0));
  }

 private:
  using Interpolation = std::function<double(double position)>;

  int Row(double value) const {
    const double shown = std::clamp(value, window_.bottom, window_.bottom + window_.height);
    return bottom_row_ + Truncate(std::trunc(window_.bottom * rows_per_unit_) - std::trunc(shown * rows_per_unit_));
  }

  void AddColumn(const chart::ValueRange& values) {
    raster_.columns.push_back(values.IsEmpty() ? chart::ColumnSpan()
                                               : chart::ColumnSpan{Row(values.max), Row(values.min)});
  }

  int LastIndex() const { return static_cast<int>(std::ceil(end_ - kIndexTolerance)) - 1; }

  /// Each column spans its samples and the last one of the column before; the last column takes all that remain.
  void TraceSteps() {
    const int count = std::clamp(Truncate((end_ - begin_) / density_ + kIndexTolerance), 1, area_.width());
    int from = static_cast<int>(begin_);
    for (int column = 0; column < count; ++column) {
      const int to = column == count - 1 ? LastIndex() : std::min(Truncate(begin_ + column * density_), LastIndex());
      AddColumn(chart::MinMax(samples_.subspan(from, to - from + 1)));
      from = to;
    }
  }

  /// Each column spans the course of the curve since the column before, with the sample that it may have passed.
  void TraceJoined(double last, const Interpolation& value_at) {
    const int steps = std::min(Truncate(std::ceil((last - begin_) / density_)), area_.width());
    double previous_position = std::min(begin_, last);
    auto previous = static_cast<float>(value_at(previous_position));
    for (int column = 0; column <= std::max(steps, 0); ++column) {
      const double position = std::min(begin_ + column * density_, last);
      const auto value = static_cast<float>(value_at(position));
      chart::ValueRange course;
      course.Include(previous);
      course.Include(value);
      if (const auto index = static_cast<int>(position); index > previous_position) course.Include(samples_[index]);
      AddColumn(course);
      previous_position = position;
      previous = value;
    }
  }

  Interpolation Interpolator(Shape shape) const {
    if (shape == Shape::kLines) return std::bind_front(InterpolateLinear, samples_);
    if (shape == Shape::kSpline) return std::bind_front(InterpolateSpline, samples_);

    const int first = static_cast<int>(begin_);
    const int count = LastIndex() - first + 1;
    const chart::ValueRange range = chart::MinMax(samples_.subspan(first, count));
    const double centre = std::midpoint(range.min, range.max);
    // The terms die away slowly, so samples beyond the window count too: the more, the fewer are in it.
    const int margin = 200 / count + 30;
    const int first_term = std::max(0, first - margin);
    const int end_term = std::min<int>(samples_.size(), first + count + margin);
    return [=, terms = samples_.subspan(first_term, end_term - first_term)](double position) {
      return InterpolateBandLimited(terms, position - first_term, centre);
    };
  }

  /// Makes steep stretches `width` pixels wide, and level ones `height` pixels high.
  void Embolden(int width, int height) {
    auto& columns = raster_.columns;
    for (int pass = 1; pass < width; ++pass) {
      for (std::size_t i = 1; i < columns.size(); ++i) columns[i - 1] = chart::Union(columns[i - 1], columns[i]);
    }
    raster_.first_x += (width - 1) / 2;
    for (chart::ColumnSpan& column : columns) column = {column.top - (height - 1) / 2, column.bottom + height / 2};
  }

  /// The two ends of the curve have none.
  void PlaceMarkers(double last) {
    for (int index = static_cast<int>(begin_) + 1; index < last - kIndexTolerance; ++index) {
      if (std::isnan(samples_[index])) continue;
      raster_.markers.emplace_back(raster_.first_x + Truncate((index - begin_) / density_), Row(samples_[index]));
    }
  }

  const ViewWindow& window_;
  const chart::PixelScale scale_;
  const QRect area_;
  const int bottom_row_;
  const double rows_per_unit_;
  std::span<const float> samples_;
  CurveRaster& raster_;
  double density_;  ///< Points per pixel column.
  double begin_;    ///< The fractional indexes between which there is something to draw.
  double end_;
};

}  // namespace

void Rasterize(const Model& model, int curve, chart::PixelScale scale, CurveRaster& raster) {
  raster.columns.clear();
  raster.markers.clear();
  const int line_type = model.curves.Style(curve).line_type;
  Rasterizer(model, curve, scale, raster).Trace(ShapeOf(line_type), line_type & kThickBit);
}

}  // namespace qelora::grid
