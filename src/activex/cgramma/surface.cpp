#include "activex/cgramma/surface.h"

#include <algorithm>
#include <vector>
#include "activex/chart/image_pixels.h"

namespace qelora::activex {
namespace {

/// Upright faces get less light than those that look up.
QRgb Shaded(QRgb color) {
  const auto dim = [](int channel) { return channel * 3 / 4; };
  return qRgb(dim(qRed(color)), dim(qGreen(color)), dim(qBlue(color)));
}

}  // namespace

void Surface::Paint(QImage& image, PeakGrid& peaks, const LevelScale& scale, int marked_line, QRgb mark_color) const {
  if (image.size() != ImageSize()) image = QImage(ImageSize(), QImage::Format_ARGB32_Premultiplied);
  image.fill(Qt::transparent);
  const chart::ImagePixels pixels(image);

  std::vector<QRgb> face_colors(height + 1);
  for (int above = 0; above <= height; ++above) {
    face_colors[above] = Shaded(scale.ColorAt(static_cast<float>(above) / static_cast<float>(height)));
  }

  std::vector<int> horizon(image.width(), image.height());
  for (int slice = 0; slice < rise; ++slice) {
    const std::span<const float> levels = peaks.Line(LineOf(slice));
    const QPoint foot = Foot(slice);
    for (int x = 0; x < std::ssize(levels); ++x) {
      const float fraction = scale.FractionOf(levels[x]);
      const int top = foot.y() - PixelsOf(fraction);
      int& hidden_from = horizon[foot.x() + x];
      if (top >= hidden_from) continue;

      const int column = foot.x() + x;
      *pixels.At(column, top) = scale.ColorAt(fraction);
      const int end = std::min(hidden_from, foot.y() + 1);
      for (int y = top + 1; y < end; ++y) *pixels.At(column, y) = face_colors[foot.y() - y];
      if (LineOf(slice) == marked_line) {
        // The mark runs down to the lower neighbour, so that it is a line and not a row of dots.
        const float neighbour = std::min(levels[std::max(x - 1, 0)], levels[std::min(x + 1, width - 1)]);
        const int mark_end = std::clamp(foot.y() - PixelsOf(scale.FractionOf(neighbour)), top + 1, end);
        for (int y = top; y < mark_end; ++y) *pixels.At(column, y) = mark_color;
      }
      hidden_from = top;
    }
  }
}

std::optional<QPoint> Surface::CellAt(QPoint pixel, PeakGrid& peaks, const LevelScale& scale) const {
  for (int slice = 0; slice < rise; ++slice) {
    const std::span<const float> levels = peaks.Line(LineOf(slice));
    const int x = pixel.x() - Foot(slice).x();
    const int above = Foot(slice).y() - pixel.y();
    if (x >= 0 && x < std::ssize(levels) && above >= 0 && above <= PixelsOf(scale.FractionOf(levels[x]))) {
      return peaks.PeakCell(x, LineOf(slice));
    }
  }
  return std::nullopt;
}

}  // namespace qelora::activex
