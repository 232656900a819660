#pragma once

#include <gtest/gtest.h>

#include <QImage>

/// Ways to judge what a widget has drawn.
namespace qelora::test {

inline bool IsRed(QRgb pixel) {
  return qRed(pixel) > 150 && qGreen(pixel) < 100 && qBlue(pixel) < 100;
}

/// The smallest rectangle around the red pixels within `area`, by default the whole picture; null when there are none.
inline QRect RedBounds(const QImage& picture, QRect area = {}) {
  area = area.isNull() ? picture.rect() : area & picture.rect();
  QRect bounds;
  for (int y = area.top(); y <= area.bottom(); ++y) {
    for (int x = area.left(); x <= area.right(); ++x) {
      if (IsRed(picture.pixel(x, y))) bounds |= QRect(x, y, 1, 1);
    }
  }
  return bounds;
}

/// `fine` has twice the pixel ratio of `coarse`. Its sloping red curve has to lie in the same place, and to step
/// between the two columns of a logical pixel, which an enlarged picture cannot.
inline void ExpectFinerCurve(const QImage& coarse, const QImage& fine) {
  ASSERT_EQ(fine.size(), 2 * coarse.size());
  const QRect expected = RedBounds(coarse);
  const QRect curve = RedBounds(fine);
  EXPECT_LE((curve.topLeft() - 2 * expected.topLeft()).manhattanLength(), 5);
  EXPECT_LE((curve.bottomRight() - 2 * expected.bottomRight()).manhattanLength(), 5);
  const auto top_at = [&](int x) { return RedBounds(fine, {x, 0, 1, fine.height()}).top(); };
  int fine_steps = 0;
  for (int x = curve.left() / 2 * 2; x < curve.right(); x += 2) fine_steps += top_at(x) != top_at(x + 1);
  EXPECT_GT(fine_steps, curve.width() / 10);
}

}  // namespace qelora::test
