#include "activex/chart/pixel_canvas.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <random>
#include <vector>

namespace qelora::chart {
namespace {

constexpr QRgb kPaper = qRgb(200, 100, 0);
constexpr QRgb kInk = qRgb(0, 50, 255);

QImage Paper() {
  QImage image(150, 40, QImage::Format_RGB32);
  image.fill(kPaper);
  return image;
}

QRect InkedArea(const QImage& image) {
  QRect area;
  for (int y = 0; y < image.height(); ++y) {
    for (int x = 0; x < image.width(); ++x) {
      if (image.pixel(x, y) != kPaper) area |= QRect(x, y, 1, 1);
    }
  }
  return area;
}

TEST(MinMax, FindsAnExtremeAtAnyPlaceAndPassesOverNan) {
  for (std::size_t place = 0; place < 21; ++place) {
    std::vector<float> values(21, 1);
    values[place] = 7;
    values[(place + 5) % 21] = -2;
    values[(place + 4) % 21] = NAN;
    const ValueRange range = MinMax(values);
    EXPECT_EQ(range.min, -2) << place;
    EXPECT_EQ(range.max, 7) << place;
  }
  EXPECT_TRUE(MinMax(std::vector<float>(20, NAN)).IsEmpty());
}

TEST(PixelCanvas, ALineStaysWithinHalfAPixelOfItsCourse) {
  QImage image = Paper();
  PixelCanvas(image).Line({140, 3}, {10, 33}, kInk);
  EXPECT_EQ(InkedArea(image), QRect(QPoint(10, 3), QPoint(140, 33)));
  for (int x = 10; x <= 140; ++x) {
    const double y = 33 - (x - 10) * 30.0 / 130;
    EXPECT_TRUE(image.pixel(x, std::lround(y - 0.01)) == kInk || image.pixel(x, std::lround(y + 0.01)) == kInk) << x;
  }
}

TEST(PixelCanvas, ClipsWhateverItIsGiven) {
  const QRect clip(20, 10, 100, 20);
  const struct {
    QPoint from, to;
    int width;
    QRect inked;
  } cases[] = {{{INT_MIN, 15}, {INT_MAX, 15}, 1, {20, 15, 100, 1}},
               {{30, INT_MAX}, {30, INT_MIN}, 3, {29, 10, 3, 20}},
               {{0, -10}, {100, 90}, 1, {20, 10, 20, 20}},
               {{0, 9}, {149, 9}, 1, {}}};
  for (const auto& [from, to, width, inked] : cases) {
    QImage image = Paper();
    PixelCanvas(image, clip).Line(from, to, kInk, width);
    EXPECT_EQ(InkedArea(image), inked);
  }
}

TEST(PixelCanvas, ColumnsEqualVerticalLines) {
  std::mt19937 random(1);
  std::uniform_int_distribution<int> row(-10, 50);
  std::vector<ColumnSpan> columns(160);
  for (std::size_t i = 0; i < 100; ++i) columns[i * 7 % columns.size()] = {row(random), row(random)};
  const QRect clip(3, 2, 141, 35);
  for (const QRgb color : {kInk, qRgba(0, 50, 255, 200)}) {
    QImage filled = Paper();
    QImage lined = Paper();
    PixelCanvas(filled, clip).FillColumns(-5, columns, color);
    for (int x = -5; const ColumnSpan& column : columns) {
      if (!column.IsEmpty()) PixelCanvas(lined, clip).Line({x, column.top}, {x, column.bottom}, color);
      ++x;
    }
    EXPECT_TRUE(filled == lined);
    EXPECT_FALSE(filled == Paper());
  }
}

TEST(PixelCanvas, BlendsByAlphaAndRepeatedWashesLeaveNoGhost) {
  QImage image = Paper();
  PixelCanvas(image).FillRect(image.rect(), qRgba(0, 50, 255, 51));
  for (const int x : {0, 149}) {
    const QRgb pixel = image.pixel(x, 39);
    EXPECT_NEAR(qRed(pixel), 160, 1);
    EXPECT_NEAR(qGreen(pixel), 90, 1);
    EXPECT_NEAR(qBlue(pixel), 51, 1);
  }
  for (int i = 0; i < 40; ++i) PixelCanvas(image).FillRect(image.rect(), qRgba(0, 50, 255, 51));
  EXPECT_EQ(image.pixel(0, 0), kInk);
  EXPECT_EQ(image.pixel(149, 0), kInk);
}

}  // namespace
}  // namespace qelora::chart
