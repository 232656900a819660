#include "activex/heatplot/heatplot_ctrl.h"

#include <algorithm>

#include "activex/chart/image_pixels.h"
#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr int kRightMargin = 6;
constexpr int kCursorRadius = 5;
constexpr QColor kCursorHalo(255, 255, 255, 110);

void CopyLine(const QRgb* from, QRgb* to, std::ptrdiff_t step, int pixels) {
  if (step == 1) {
    std::copy_n(from, pixels, to);
  } else {
    for (int x = 0; x < pixels; ++x) to[x * step] = from[x * step];
  }
}

}  // namespace

CHeatplotCtrl::CHeatplotCtrl(QWidget* parent) : SpectrogramView(parent) {}

bool CHeatplotCtrl::Load(const QString& path) {
  std::optional<formats::Spectrogram> spectrogram = formats::ReadSpectrogram(path);
  if (spectrogram) Adopt(std::move(*spectrogram));
  return spectrogram.has_value();
}

ScaleMarks CHeatplotCtrl::UprightMarks(int length_px) const {
  return time_across_ ? XMarks(length_px) : TimeMarks(length_px);
}

QRect CHeatplotCtrl::PictureRect() const {
  const int picture_height = std::max(1, height() - kLegendHeight - kScaleHeight - 1);
  const int left = ScaleWidth(UprightMarks(picture_height)) + 1;
  return {left, kLegendHeight, std::max(1, width() - left - kRightMargin), picture_height};
}

QSize CHeatplotCtrl::GridSize() const {
  const QSize size = (PictureRect().size() * devicePixelRatioF()).expandedTo({1, 1});
  return time_across_ ? size.transposed() : size;
}

QPointF CHeatplotCtrl::FractionsAt(QPointF position) const {
  const QRectF picture = PictureRect();
  const QPointF fractions((position.x() - picture.left()) / picture.width(),
                          (picture.bottom() - position.y()) / picture.height());
  return time_across_ ? fractions.transposed() : fractions;
}

SpectrogramView::Dimension CHeatplotCtrl::DimensionAt(QPointF position) const {
  const QRect picture = PictureRect();
  const bool on_time_scale = time_across_ ? position.y() > picture.bottom() : position.x() < picture.left();
  return on_time_scale ? Dimension::kTime : Dimension::kX;
}

std::optional<QPoint> CHeatplotCtrl::CellAt(QPointF position) {
  const QSize size = GridSize();
  const QPointF fractions = FractionsAt(position + QPointF(0.5, 0.5) / devicePixelRatioF());
  return PeaksAt(size).PeakCell(static_cast<int>(fractions.x() * size.width()),
                                static_cast<int>(fractions.y() * size.height()));
}

void CHeatplotCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const QRect picture = PictureRect();
  const formats::SpectrogramAxes axes = Axes();
  DrawLegend(painter, time_across_ ? axes.x.unit : axes.time.unit, picture.left());
  DrawCells(painter, picture);
  DrawCursor(painter, picture);
  DrawBevel(painter, picture.adjusted(-kBevelWidth, -kBevelWidth, kBevelWidth, kBevelWidth), Relief::kSunken);

  const QRectF area = picture;
  DrawBottomScale(painter, QLineF(area.bottomLeft(), area.bottomRight()).translated(0, 1),
                  time_across_ ? TimeMarks(picture.width()) : XMarks(picture.width()),
                  time_across_ ? axes.time.unit : axes.x.unit);
  DrawScale(painter, QLineF(area.bottomLeft(), area.topLeft()).translated(-kBevelWidth, 0), Qt::LeftEdge,
            UprightMarks(picture.height()), rect().adjusted(-1, kLegendHeight - 6, 0, 0));
}

void CHeatplotCtrl::DrawCells(QPainter& painter, const QRect& picture) {
  const QSize grid = GridSize();
  const QSize size = time_across_ ? grid.transposed() : grid;
  if (image_.size() != size) {
    image_ = QImage(size, QImage::Format_RGB32);
    colouring_.reset();
  }

  // Both axes start in the lower left corner.
  const chart::ImagePixels image(image_);
  const std::ptrdiff_t up = -image.Stride();
  const std::ptrdiff_t along_x = time_across_ ? up : 1;
  const std::ptrdiff_t along_time = time_across_ ? 1 : up;
  QRgb* const corner = image.At(0, size.height() - 1);

  PeakGrid& peaks = PeaksAt(grid);
  const Colouring colouring{Levels(), FromOleColor(BackColor()).darker(106).rgb(), peaks.ColumnsLaid(), time_across_};
  if (colouring_ != colouring) drawn_.clear();
  colouring_ = colouring;
  const auto& [scale, unwritten, columns_laid, time_across] = colouring;
  drawn_.resize(grid.height(), {-1, -1});
  int old_line = 0;
  for (int line = 0; line < grid.height(); ++line) {
    QRgb* const pixels = corner + line * along_time;
    // New rows move the others towards line 0, so that a line's old place has not been drawn over yet.
    const PeakGrid::Range serials = peaks.SerialsOfLine(line);
    old_line = std::max(old_line, line);
    while (old_line < grid.height() && drawn_[old_line].begin < serials.begin) ++old_line;
    const bool is_drawn = old_line < grid.height() && drawn_[old_line] == serials;
    drawn_[line] = serials;
    if (is_drawn) {
      if (old_line > line) CopyLine(corner + old_line * along_time, pixels, along_x, grid.width());
      continue;
    }
    const std::span<const float> levels = peaks.Line(line);
    for (int x = 0; x < grid.width(); ++x) {
      pixels[x * along_x] = levels.empty() ? unwritten : scale.ColorAt(scale.FractionOf(levels[x]));
    }
  }
  DrawUnscaled(painter, picture.topLeft(), image_);
}

void CHeatplotCtrl::DrawCursor(QPainter& painter, const QRect& picture) const {
  const QPointF fractions = time_across_ ? CursorFractions().transposed() : CursorFractions();
  const QRectF area = picture;
  const double x = area.left() + std::clamp(fractions.x(), -1.0, 2.0) * area.width();
  const double y = area.bottom() - std::clamp(fractions.y(), -1.0, 2.0) * area.height();
  // The cross is open in its middle, so that it does not hide the cell that it points at.
  const QLineF arms[] = {{x - kCursorRadius, y, x - 2 * area.width(), y},
                         {x + kCursorRadius, y, x + 2 * area.width(), y},
                         {x, y - kCursorRadius, x, y - 2 * area.height()},
                         {x, y + kCursorRadius, x, y + 2 * area.height()}};
  painter.save();
  painter.setClipRect(picture);
  for (const QPen& pen : {QPen(kCursorHalo, 1), QPen(FromOleColor(GridColor()), 1, Qt::DashLine)}) {
    painter.setPen(pen);
    painter.drawLines(arms, std::size(arms));
  }
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(Qt::white, 1));
  painter.drawEllipse(QPointF(x, y), kCursorRadius + 1, kCursorRadius + 1);
  painter.setPen(QPen(FromOleColor(GridColor()), 1.4));
  painter.drawEllipse(QPointF(x, y), kCursorRadius, kCursorRadius);
  painter.restore();
}

}  // namespace qelora::activex
