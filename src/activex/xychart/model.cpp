#include "activex/xychart/model.h"

#include <QFontMetrics>
#include <algorithm>

#include "activex/chart/truncate.h"
#include "activex/common/look.h"

namespace qelora::xychart {
namespace {

constexpr int kInitialLength = 100;
constexpr int kSmallestPlot = 4;
constexpr int kLargestFontPixels = 200;
/// A fitted axis has a tenth of the data's range to spare on either side.
constexpr double kFitMargin = 1.2;

struct Extent {
  double centre;
  double size;
};

Extent ExtentOf(chart::ValueRange range, double size_when_level) {
  const double size = range.max > range.min ? double{range.max} - range.min : size_when_level;
  return {range.min + size / 2, size};
}

}  // namespace

Model::Model() {
  points.Reset(kInitialLength);
  axes[kX].format = "X=%7.2f";
  axes[kY].format = "Y=%7.2f";
  axes[kZ].format = "Z=%7.2f";
  axes[kTime] = {.lower = 0, .span = 1000, .lower_limit = 0, .upper_limit = 1000, .format = "T=%7.2f"};
}

QFont Model::Font() const {
  QFont font = activex::NamedFont(font_name);
  font.setPixelSize(std::clamp(font_pixels, 1, kLargestFontPixels));
  font.setBold(true);
  return font;
}

void Model::LayOut(QSize size) {
  const QFontMetrics metrics(Font());
  const QPoint corner(metrics.horizontalAdvance("100000") + 4, metrics.height() + 4);
  const QSize room(size.width() - corner.x(), size.height() - corner.y() - kLabelBand);
  const QRect old = std::exchange(plot, QRect(corner, room.expandedTo({kSmallestPlot, kSmallestPlot})));
  if (!IsSquare() || !plane().IsFigure()) return;
  if (!old.isEmpty() && old.size() != plot.size()) {
    Axis& horizontal = axes[plane().horizontal];
    Axis& vertical = axes[plane().vertical];
    horizontal.Resize(double{horizontal.span} * plot.width() / old.width());
    vertical.Resize(double{vertical.span} * plot.height() / old.height());
  }
  MakeSquare();
}

void Model::MakeSquare() {
  constexpr double kTolerance = 1e-4;
  Axis& horizontal = axes[plane().horizontal];
  Axis& vertical = axes[plane().vertical];
  const auto [least, most] =
      std::minmax({double{horizontal.span} / plot.width(), double{vertical.span} / plot.height()});
  if (!(least < most * (1 - kTolerance))) return;
  horizontal.Resize(most * plot.width());
  vertical.Resize(most * plot.height());
}

void Model::SetTimeLimits(double duration) {
  axes[kTime].lower_limit = left_right ? 0 : -duration;
  axes[kTime].upper_limit = left_right ? duration : 0;
}

void Model::Stream(std::span<const float> coordinates) {
  points.Push(coordinates, !fixed_time);
  if (fixed_time) return;
  SetTimeLimits(double{time_step} * points.length());
  if (!time_follows) return;
  axes[kTime].lower = axes[kTime].lower_limit;
  axes[kTime].span = axes[kTime].Range();
}

bool Model::AutoScale() {
  if (IsSquare() && plane().depth != kZ) {
    if (plane().IsTimePlot()) return false;
    FitSquare();
    return true;
  }
  for (const AxisId axis : {kX, kY, kZ}) {
    const Extent extent = ExtentOf(points.Extremes(axis, 0, points.count()), min_span);
    axes[axis].SetAbout(extent.centre, kFitMargin * extent.size);
  }
  return true;
}

void Model::FitVisibleTime() {
  if (points.count() < 1) return;
  const auto place_at = [this](double share) {
    return std::clamp(chart::Truncate(IndexAt(axes[kTime].ValueAt(share)) + 0.5), 0, points.count());
  };
  const int end = std::max({place_at(0), place_at(1), 1});
  const int begin = std::min({place_at(0), place_at(1), end - 1});
  const Extent extent = ExtentOf(points.Extremes(plane().vertical, begin, end), min_span);
  Axis& vertical = axes[plane().vertical];
  vertical.SetAbout(extent.centre, kFitMargin * extent.size);
  vertical.KeepInsideLimits();
}

void Model::FitSquare() {
  const double size_when_level = 1000.0 * min_span;
  const Extent across = ExtentOf(points.Extremes(plane().horizontal, 0, points.count()), size_when_level);
  const Extent up = ExtentOf(points.Extremes(plane().vertical, 0, points.count()), size_when_level);
  const QSize room = plot.size().expandedTo({1, 1});
  const double per_pixel = kFitMargin * std::max(across.size / room.width(), up.size / room.height());
  axes[plane().horizontal].SetAbout(across.centre, per_pixel * room.width());
  axes[plane().vertical].SetAbout(up.centre, per_pixel * room.height());
}

}  // namespace qelora::xychart
