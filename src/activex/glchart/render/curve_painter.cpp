#include "activex/glchart/render/curve_painter.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/picture.h"
#include "activex/glchart/model/axes.h"

namespace qelora::glchart {
namespace {

using chart::ColumnSpan;
using chart::Union;

constexpr QRgb kBarOutline = qRgb(26, 26, 26);
/// Bars wider than this stand apart.
constexpr int kWidestJoinedBar = 10;

/// Works in the pixels of the picture.
class CurvePainter {
 public:
  CurvePainter(const ChartModel& model, CurveColumns& columns, int curve, QImage& picture)
      : model_(model),
        block_(model.block),
        axes_(model),
        scale_(picture),
        curve_(curve),
        columns_(columns.Columns()),
        end_x_(columns.EndX()),
        clip_(scale_.Rect(PlotArea(block_).adjusted(1, 0, 0, 0))),
        canvas_(picture, clip_),
        raster_(clip_.width()) {
    for (const chart::ValueRange& range : columns.Ranges(model.store, curve)) {
      rows_.push_back(range.IsEmpty() ? ColumnSpan() : ColumnSpan{Row(range.max), Row(range.min)});
    }
  }

  void Draw() {
    const bool steps = block_.TypeLine == LineType::kSteps;
    const bool filled = block_.TypeFill[curve_];
    if (block_.TypeLine == LineType::kPoints) return DrawPoints();
    if (steps || filled) CutAtVisiblePoints();
    if (!filled) return DrawLine(steps);
    ExtendToFillBase();
    steps ? DrawBars() : DrawFill();
  }

 private:
  int Row(double value) const { return scale_.Pixel(axes_.YToPixel(value)); }
  int NextX(std::size_t j) const { return j + 1 < columns_.size() ? columns_[j + 1].x : end_x_; }
  ColumnSpan NextRows(std::size_t j) const { return j + 1 < rows_.size() ? rows_[j + 1] : ColumnSpan(); }

  void CutAtVisiblePoints() {
    if (block_.NumVisiblePoints < 0) return;
    const auto end = std::ranges::upper_bound(columns_, block_.NumVisiblePoints, {}, &Column::first_point);
    rows_.resize(end - columns_.begin());
  }

  /// Collects vertical lines, which are much faster drawn together.
  void Raster(int x, ColumnSpan rows) {
    if (x < clip_.left() || x > clip_.right()) return;
    raster_[x - clip_.left()] = Union(raster_[x - clip_.left()], rows);
  }

  void DrawRaster(int width) {
    for (int strand = 0; strand < width; ++strand) {
      canvas_.FillColumns(clip_.left() + strand - width / 2, raster_, color_);
    }
  }

  void DrawPoints() {
    for (std::size_t j = 0; j < rows_.size(); ++j) {
      if (rows_[j].IsEmpty()) continue;
      canvas_.Point({columns_[j].x, rows_[j].top}, color_, width_);
      canvas_.Point({columns_[j].x, rows_[j].bottom}, color_, width_);
    }
  }

  void DrawLine(bool steps) {
    for (std::size_t j = 0; j < rows_.size(); ++j) {
      const ColumnSpan rows = rows_[j];
      const ColumnSpan next = NextRows(j);
      if (rows.IsEmpty()) continue;
      int x = columns_[j].x;
      if (rows.top != rows.bottom) {
        Raster(x, rows);
      } else {
        canvas_.Point({x, rows.top}, color_, width_);
        if (steps) {
          canvas_.Line({x, rows.top}, {NextX(j), rows.top}, color_, width_);
          x = NextX(j);
          canvas_.Point({x, rows.top}, color_, width_);
        }
      }
      if (!next.IsEmpty()) Join(x, rows, NextX(j), next);
    }
    DrawRaster(width_);
  }

  /// Joins two columns by their nearest ends; neighbours that overlap touch already.
  void Join(int x, ColumnSpan rows, int next_x, ColumnSpan next) {
    const int from = std::clamp(next.top, rows.top, rows.bottom);
    const int to = std::clamp(from, next.top, next.bottom);
    if (from != to || std::abs(next_x - x) > 1) canvas_.Line({x, from}, {next_x, to}, color_, width_);
  }

  int FillBaseRow(const Column& column) const {
    const FillBase base = block_.TypeGrf[curve_];
    const int plot_bottom = clip_.bottom();
    if (base == FillBase::kZero) return scale_.Pixel(axes_.ScaleYToPixel(0));
    if (base == FillBase::kBottom) return plot_bottom;
    if (curve_ == 0) return block_.TypeYAxis == YScale::kLinear ? clip_.top() : plot_bottom;
    const float previous = model_.store.Curve(curve_ - 1)[column.end_point - 1];
    return std::isnan(previous) ? plot_bottom : Row(previous);
  }

  void ExtendToFillBase() {
    for (std::size_t j = 0; j < rows_.size(); ++j) {
      bases_.push_back(FillBaseRow(columns_[j]));
      if (!rows_[j].IsEmpty()) rows_[j] = Union(rows_[j], {bases_[j], bases_[j]});
    }
  }

  /// The row of the curve itself, in a column that has been extended to its base.
  int CurveRow(std::size_t j) const { return rows_[j].top < bases_[j] ? rows_[j].top : rows_[j].bottom; }

  void DrawFill() {
    for (std::size_t j = 0; j < rows_.size(); ++j) {
      if (rows_[j].IsEmpty()) continue;
      const int from = columns_[j].x;
      const int to = NextX(j);
      Raster(from, rows_[j]);
      if (NextRows(j).IsEmpty()) continue;
      const int last = std::min(std::max(from, to) - 1, clip_.right());
      for (int x = std::max(std::min(from, to) + 1, clip_.left()); x <= last; ++x) {
        const double share = static_cast<double>(x - from) / (to - from);
        const int row = RoundPixel(std::lerp(CurveRow(j), CurveRow(j + 1), share));
        const int base = RoundPixel(std::lerp(bases_[j], bases_[j + 1], share));
        Raster(x, {std::min(row, base), std::max(row, base)});
      }
    }
    DrawRaster(1);
  }

  /// The width of the last visible bar, which is the narrowest on every scale.
  double BarWidth() const {
    if (IsAtCoordinates(block_)) return NextX(0) - columns_[0].x;
    const double point = std::min(Truncate(axes_.EndIndex()), block_.PointCount - 2);
    return scale_.Length(axes_.XToPixel(UniformX(block_, point + 0.5)) - axes_.XToPixel(UniformX(block_, point - 0.5)));
  }

  void DrawBars() {
    if (rows_.empty()) return;
    const int width = Truncate(BarWidth());
    const int gap = width > scale_.Width(kWidestJoinedBar) ? outline_width_ : 0;
    for (std::size_t j = 0; j < rows_.size(); ++j) {
      const int last = std::min(std::max(NextX(j) - std::max(gap, 1), columns_[j].x), clip_.right());
      for (int x = std::max(columns_[j].x + gap, clip_.left()); x <= last; ++x) Raster(x, rows_[j]);
    }
    DrawRaster(1);
    if (width < 2 * outline_width_) return;
    for (std::size_t j = 0; j < rows_.size(); ++j) {
      if (!rows_[j].IsEmpty()) OutlineBar(j, gap);
    }
  }

  /// Bars that stand apart each have a frame; joined ones share one outline.
  void OutlineBar(std::size_t j, int gap) {
    const int left = columns_[j].x + gap;
    const int right = NextX(j) - gap;
    const auto [top, bottom] = rows_[j];
    canvas_.Line({left, top}, {right, top}, kBarOutline, outline_width_);
    canvas_.Line({left, bottom}, {right, bottom}, kBarOutline, outline_width_);
    if (gap > 0) {
      canvas_.Line({left, top}, {left, bottom}, kBarOutline, outline_width_);
      canvas_.Line({right, top}, {right, bottom}, kBarOutline, outline_width_);
    } else if (const ColumnSpan next = NextRows(j); !next.IsEmpty()) {
      canvas_.Line({right, top}, {right, next.top}, kBarOutline, outline_width_);
      canvas_.Line({right, bottom}, {right, next.bottom}, kBarOutline, outline_width_);
    }
  }

  const ChartModel& model_;
  const GraphBlock& block_;
  const Axes axes_;
  const chart::PixelScale scale_;
  const int curve_;
  const std::span<const Column> columns_;
  const int end_x_;
  const QRgb color_ = activex::FromOleColor(block_.ClrGrf[curve_]).rgb();
  const int width_ = scale_.Width(block_.LineWidth[curve_]);
  const int outline_width_ = scale_.Width(1);
  const QRect clip_;
  chart::PixelCanvas canvas_;
  std::vector<ColumnSpan> raster_;  ///< By pixel of the plot.
  std::vector<ColumnSpan> rows_;    ///< By column; empty where the curve has no value.
  std::vector<int> bases_;          ///< By column: the row that a fill starts from.
};

}  // namespace

void DrawCurve(const ChartModel& model, CurveColumns& columns, int curve, QImage& picture) {
  CurvePainter(model, columns, curve, picture).Draw();
}

}  // namespace qelora::glchart
