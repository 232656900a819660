#include "activex/glchart/model/point_scale.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/ticks.h"
#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/readouts.h"

namespace qelora::glchart {
namespace {

constexpr int kLabelGap = 3;
constexpr double kPointLineDistance = 20;
constexpr int kCoordinateLineDistance = 10;
constexpr int kDecadeLineDistance = 6;
constexpr int kLastDecade = 38;

class PointScaleBuilder {
 public:
  PointScaleBuilder(const ChartModel& model, const QFontMetrics& metrics, QPoint labels_end)
      : model_(model), block_(model.block), axes_(model), metrics_(metrics), labels_end_(labels_end) {}

  Scale Build() && {
    if (block_.AltCoords == XMode::kExplicit && block_.AltXMode == ExplicitLayout::kLabelledDecades) {
      AddDecades();
    } else {
      AddPoints();
    }
    return std::move(scale_);
  }

 private:
  void AddPoints() {
    const int first = Truncate(axes_.StartIndex() + 0.5);
    const int stride = LineStride(first);
    int previous_x = block_.PlotLeft;
    for (int point = first; point < block_.PointCount - 1; ++point) {
      const int x = RoundPixel(axes_.PointPixel(point));
      if (x > LastColumn()) break;
      if (point % stride == 0) AddLine(x, IsAtCoordinates(block_) ? kCoordinateLineDistance : 1);
      if (x <= previous_x) continue;
      previous_x = x;
      if (x <= free_from_) continue;
      if (block_.AltCoords == XMode::kDates) {
        AddDateLabel(x, point);
      } else if (AddLabel(x, model_.store.Coordinates()[point])) {
        scale_.ticks.push_back(LineAt(x));
      }
    }
  }

  /// Evenly spaced points have a line at every so many of them.
  int LineStride(int point) const {
    if (IsAtCoordinates(block_)) return 1;
    const double distance = std::abs(axes_.PointPixel(point + 1) - axes_.PointPixel(point));
    return std::max(Truncate(kPointLineDistance / distance + 1), 1);
  }

  void AddDecades() {
    const auto pixel = [&](double coordinate) {
      const auto x = axes_.AltXToUniformX(coordinate);
      return x ? RoundPixel(axes_.XToPixel(*x)) : block_.PlotLeft;
    };
    const float largest = std::ranges::max(model_.store.Coordinates());
    for (int decade = 0; decade <= kLastDecade && std::pow(10.0, decade) <= largest; ++decade) {
      const double power = std::pow(10.0, decade);
      if (const int x = pixel(power); IsInPlot(x)) {
        scale_.lines.push_back(LineAt(x, 2));
        scale_.ticks.push_back(LineAt(x, 2));
        AddLabel(x, power);
      }
      for (int multiple = 2; multiple < 10; ++multiple) AddLine(pixel(multiple * power), kDecadeLineDistance);
    }
  }

  static GridLine LineAt(int x, int width = 1) { return {static_cast<double>(x), width}; }
  int LastColumn() const { return block_.PlotLeft + block_.PlotWidth - 2; }
  bool IsInPlot(int x) const { return x > block_.PlotLeft && x <= LastColumn(); }

  void AddLine(int x, int least_distance) {
    if (IsInPlot(x) && (scale_.lines.empty() || x - scale_.lines.back().pixel >= least_distance)) {
      scale_.lines.push_back(LineAt(x));
    }
  }

  /// Reserves `width` pixels around `x` on the label line, if they are free.
  bool Claim(int x, int width) {
    const int left = x - width / 2;
    if (left <= free_from_ || left + width > labels_end_.x()) return false;
    free_from_ = left + width + kLabelGap;
    return true;
  }

  void AddCentred(int x, int baseline, const QString& text) {
    scale_.labels.push_back({{x - metrics_.horizontalAdvance(text) / 2, baseline}, text});
  }

  bool AddLabel(int x, double coordinate) {
    const QString text = chart::CoordinateLabel(coordinate).trimmed();
    if (!Claim(x, metrics_.horizontalAdvance(text) + 2 * kLabelGap)) return false;
    AddCentred(x, labels_end_.y() + 1, text);
    return true;
  }

  void AddDateLabel(int x, int point) {
    if (!Claim(x, date_width_)) return;
    AddCentred(x, labels_end_.y() - block_.FontSize - 1, TimeText(model_.store, point));
    AddCentred(x, labels_end_.y(), DateText(model_.store, point));
    scale_.ticks.push_back(LineAt(x));
  }

  const ChartModel& model_;
  const GraphBlock& block_;
  const Axes axes_;
  const QFontMetrics& metrics_;
  const QPoint labels_end_;
  const int date_width_ = metrics_.horizontalAdvance("  03/05/1987  ");
  int free_from_ = block_.PlotLeft;
  Scale scale_;
};

}  // namespace

Scale MakePointScale(const ChartModel& model, const QFontMetrics& metrics, QPoint labels_end) {
  return PointScaleBuilder(model, metrics, labels_end).Build();
}

}  // namespace qelora::glchart
