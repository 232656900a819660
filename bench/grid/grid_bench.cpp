#include <malloc.h>

#include <QPainter>

#include "activex/chart/columns.h"
#include "activex/grid/grid_ctrl.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora::grid {
namespace {

constexpr QSize kSize(1200, 700);
constexpr int kPoints = 131072;
constexpr double kSpan = 8;

QList<QLine> ColumnLines(std::span<const float> values) {
  const auto row = [](float value) { return static_cast<int>(kSize.height() * (0.5 - value / kSpan)); };
  const int per_column = kPoints / kSize.width();
  QList<QLine> lines;
  for (int x = 0; x < kSize.width(); ++x) {
    const chart::ValueRange range = chart::MinMax(values.subspan(x * per_column, per_column));
    lines << QLine(x, row(range.min), x, row(range.max));
  }
  return lines;
}

const bench::SpeedTarget kFrame("grid: loading and a frame of 131072 points / drawLines of its columns", 1.0 / 3, [] {
  const std::vector<float> noise = test::GaussianNoise(kPoints);
  CGridCtrl grid;
  grid.resize(kSize);
  grid.SetSize(kPoints);
  grid.SetMathly(-kSpan / 2);
  grid.SetMathdy(kSpan);
  QImage screen(kSize, QImage::Format_RGB32);
  const QList<QLine> lines = ColumnLines(noise);
  return bench::Ratio(
      [&] {
        grid.Paint(noise);
        grid.render(&screen);
      },
      [&] { QPainter(&screen).drawLines(lines); });
});

const bench::SpeedTarget kMemory("grid: memory for 2 curves of 1000 points, after 20 of 500000, in KB", 30, [] {
  const auto heap_kb = [] { return (mallinfo2().uordblks + mallinfo2().hblkhd) / 1024.0; };
  const CGridCtrl first;  // It loads the fonts.
  const double before = heap_kb();
  CGridCtrl grid;
  grid.SetSize(kMaxPoints);
  grid.SetNumber(kMaxCurves);
  grid.SetSize(1000);
  grid.SetNumber(2);
  return heap_kb() - before;
});

}  // namespace
}  // namespace qelora::grid
