#include "activex/chart/picture.h"

#include <gtest/gtest.h>

namespace qelora::chart {
namespace {

TEST(Picture, HasTheScreensPixelsAndIsKeptWhileItFits) {
  QImage picture;
  EXPECT_TRUE(FitPicture(picture, {101, 40}, 1.5));
  EXPECT_EQ(picture.size(), QSize(152, 60));
  EXPECT_FALSE(FitPicture(picture, {101, 40}, 1.5));
  EXPECT_TRUE(FitPicture(picture, {76, 30}, 2));
}

TEST(Picture, AtDoubleScaleALineCoversItsLogicalPixelsAndMovesByHalves) {
  for (const auto& [x, first] : {std::pair(5.0, 10), {4.7, 9}}) {
    QImage picture;
    FitPicture(picture, {10, 10}, 2);
    picture.fill(Qt::white);
    ScaledCanvas(picture, {0, 2, 10, 3}).Line({x, 0}, {x, 9}, qRgb(0, 0, 0));
    QImage expected = picture;
    expected.fill(Qt::white);
    PixelCanvas(expected).FillRect({first, 4, 2, 6}, qRgb(0, 0, 0));
    EXPECT_TRUE(picture == expected) << x;
  }
}

}  // namespace
}  // namespace qelora::chart
