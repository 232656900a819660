#include "activex/chart/pixel_canvas.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <utility>

#include "dsp/vectorised.h"

namespace qelora::chart {
namespace {

constexpr int kLanes = 8;
using Pixels = std::int32_t __attribute__((vector_size(4 * kLanes)));
using Halves = std::uint16_t __attribute__((vector_size(4 * kLanes)));

/// A colour prepared for blending. Results are rounded towards the ink, so that repeated washes end on it exactly.
class Ink {
 public:
  explicit Ink(QRgb color) : color_(color | qRgb(0, 0, 0)), cover_(qAlpha(color) + qAlpha(color) / 128) {}

  void Cover(QRgb& pixel) const {
    const auto mix = [this](int old, int ink) { return ink - (ink - old) * (kFullCover - cover_) / kFullCover; };
    pixel = qRgb(mix(qRed(pixel), qRed(color_)), mix(qGreen(pixel), qGreen(color_)), mix(qBlue(pixel), qBlue(color_)));
  }

  /// Covers those of the `kLanes` pixels at `target` whose lane of `mask` is set.
  [[gnu::always_inline]] void Cover(QRgb* target, const Pixels& mask) const {
    Halves old;
    std::memcpy(&old, target, sizeof old);
    const auto ink = Halves(Pixels{} + static_cast<std::int32_t>(color_));
    Halves even = old & 0xFF;
    Halves odd = old >> 8;
    Mix(even, ink & 0xFF);
    Mix(odd, ink >> 8);
    const Pixels result = (Pixels(even | odd << 8) & mask) | (Pixels(old) & ~mask);
    std::memcpy(target, &result, sizeof result);
  }

 private:
  static constexpr int kFullCover = 256;

  [[gnu::always_inline]] void Mix(Halves& bytes, const Halves& ink) const {
    const auto cover = static_cast<std::uint16_t>(cover_);
    const auto keep = static_cast<std::uint16_t>(kFullCover - cover_);
    const Halves round_up = (bytes - ink) >> 8;  // 255 where the ink is the brighter, else 0
    bytes = (bytes * keep + ink * cover + round_up) >> 8;
  }

  QRgb color_;
  int cover_;
};

QELORA_VECTORISED void CoverRow(QRgb* row, int count, Ink ink) {
  int x = 0;
  for (; x + kLanes <= count; x += kLanes) ink.Cover(row + x, ~Pixels{});
  for (; x < count; ++x) ink.Cover(row[x]);
}

/// Neighbouring columns that are drawn together, over only the rows that any of them covers.
struct ColumnTile {
  static constexpr int kWidth = 64;

  std::array<std::int32_t, kWidth> tops;
  std::array<std::int32_t, kWidth> bottoms;
  int width;
  ColumnSpan rows;
};

/// `origin` is the pixel of the tile's first column in row 0 of the image.
QELORA_VECTORISED void CoverTile(QRgb* origin, std::ptrdiff_t stride, const ColumnTile& tile, Ink ink) {
  const int width = tile.width;
  const int last_row = tile.rows.bottom;
  for (int y = tile.rows.top; y <= last_row; ++y) {
    QRgb* row = origin + y * stride;
    int x = 0;
    for (; x + kLanes <= width; x += kLanes) {
      Pixels top, bottom;
      std::memcpy(&top, &tile.tops[x], sizeof top);
      std::memcpy(&bottom, &tile.bottoms[x], sizeof bottom);
      ink.Cover(row + x, ~(((y - top) | (bottom - y)) >> 31));
    }
    for (; x < width; ++x) {
      if (tile.tops[x] <= y && y <= tile.bottoms[x]) ink.Cover(row[x]);
    }
  }
}

/// Calls `draw` for each pixel of the line that starts at `pixel`.
template <typename Draw>
void WalkLine(QRgb* pixel, std::ptrdiff_t stride, QPoint run, Draw draw) {
  constexpr int kFractionBits = 32;
  constexpr std::int64_t kOne = std::int64_t{1} << kFractionBits;
  int along = std::abs(run.x());
  int across = std::abs(run.y());
  std::ptrdiff_t step_along = run.x() < 0 ? -1 : 1;
  std::ptrdiff_t step_across = run.y() < 0 ? -stride : stride;
  if (across > along) {
    std::swap(along, across);
    std::swap(step_along, step_across);
  }
  // Fixed point leaves the loop without a branch that noise would make unpredictable.
  const auto slope = static_cast<std::int64_t>(static_cast<double>(kOne) * across / std::max(along, 1));
  std::int64_t offset = kOne / 2;
  for (int i = 0; i <= along; ++i, offset += slope) {
    draw(pixel[i * step_along + (offset >> kFractionBits) * step_across]);
  }
}

}  // namespace

std::optional<QLine> ClipLine(QPointF from, QPointF to, const QRect& box) {
  if (box.isEmpty()) return std::nullopt;
  const QPointF run = to - from;
  const std::pair<double, double> edges[] = {{-run.x(), from.x() - box.left()},
                                             {run.x(), box.right() - from.x()},
                                             {-run.y(), from.y() - box.top()},
                                             {run.y(), box.bottom() - from.y()}};
  double enter = 0;
  double leave = 1;
  for (const auto& [outwards, room] : edges) {
    if (outwards == 0 && room < 0) return std::nullopt;
    if (outwards < 0) enter = std::max(enter, room / outwards);
    if (outwards > 0) leave = std::min(leave, room / outwards);
  }
  if (enter > leave) return std::nullopt;
  return QLine((from + enter * run).toPoint(), (from + leave * run).toPoint());
}

PixelCanvas::PixelCanvas(QImage& image, const QRect& clip)
    : pixels_(image), clip_(image.depth() == 32 && clip.isValid() ? clip & image.rect() : QRect()) {}

void PixelCanvas::Point(QPoint centre, QRgb color, int size) {
  if (!clip_.adjusted(-size, -size, size, size).contains(centre)) return;
  FillRect(QRect(centre.x() - size / 2, centre.y() - size / 2, size, size), color);
}

void PixelCanvas::Line(QPoint from, QPoint to, QRgb color, int width) {
  if (width <= 1) return ThinLine(from, to, color);
  const auto line = ClipLine(from, to, clip_.adjusted(-width, -width, width, width));
  if (!line) return;
  const QPoint across = std::abs(line->dx()) >= std::abs(line->dy()) ? QPoint(0, 1) : QPoint(1, 0);
  for (int i = 0; i < width; ++i) {
    const QLine strand = line->translated(across * (i - width / 2));
    ThinLine(strand.p1(), strand.p2(), color);
  }
}

void PixelCanvas::FillRect(const QRect& rect, QRgb color) {
  if (!rect.isValid()) return;
  const QRect area = rect & clip_;
  const Ink ink(color);
  for (int y = area.top(); y <= area.bottom(); ++y) CoverRow(pixels_.At(area.left(), y), area.width(), ink);
}

void PixelCanvas::FillColumns(int first_x, std::span<const ColumnSpan> columns, QRgb color) {
  const Ink ink(color);
  const auto end_x = std::min<std::int64_t>(clip_.right() + 1, first_x + std::ssize(columns));
  for (int x = std::max(first_x, clip_.left()); x < end_x; x += ColumnTile::kWidth) {
    ColumnTile tile;
    tile.width = static_cast<int>(std::min<std::int64_t>(ColumnTile::kWidth, end_x - x));
    for (int i = 0; i < tile.width; ++i) {
      const ColumnSpan& column = columns[std::int64_t{x} - first_x + i];
      tile.tops[i] = std::clamp(column.top, clip_.top(), clip_.bottom() + 1);
      tile.bottoms[i] = std::clamp(column.bottom, clip_.top() - 1, clip_.bottom());
      tile.rows = Union(tile.rows, {tile.tops[i], tile.bottoms[i]});
    }
    CoverTile(pixels_.At(x, 0), pixels_.Stride(), tile, ink);
  }
}

bool PixelCanvas::Contains(QPoint point) const {
  return point.x() >= clip_.left() && point.x() <= clip_.right() && point.y() >= clip_.top() &&
         point.y() <= clip_.bottom();
}

void PixelCanvas::ThinLine(QPoint from, QPoint to, QRgb color) {
  if (!Contains(from) || !Contains(to)) {
    const auto line = ClipLine(from, to, clip_);
    if (!line) return;
    from = line->p1();
    to = line->p2();
  }
  QRgb* start = pixels_.At(from.x(), from.y());
  if (qAlpha(color) == 255) {
    WalkLine(start, pixels_.Stride(), to - from, [color](QRgb& pixel) { pixel = color; });
  } else if (from.y() == to.y()) {
    FillRect(QRect::span(from, to), color);
  } else {
    WalkLine(start, pixels_.Stride(), to - from, [ink = Ink(color)](QRgb& pixel) { ink.Cover(pixel); });
  }
}

}  // namespace qelora::chart
