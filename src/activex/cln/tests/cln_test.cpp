#include "activex/cln/cln.h"

#include <gtest/gtest.h>

#include "activex/common/look.h"

namespace qelora::activex {
namespace {

TEST(CLn, TheColumnStandsAtTheValueOnItsScale) {
  const struct {
    double low, span, value, height;
    QColor color;
  } cases[] = {{40, 80, 60, 0.25, kAccent}, {-100, 120, -10, 0.75, kAccent},    {40, 80, 500, 1, kDanger},
               {40, 80, 10, 0, kAccent},    {40, 80, std::nan(""), 0, kAccent}, {40, 0, 60, 0, kDanger}};
  CLn indicator;
  indicator.resize(44, 600);
  for (const auto& [low, span, value, height, color] : cases) {
    indicator.SetScaleLow(low);
    indicator.SetScaleSpan(span);
    indicator.SetValue(value);
    const QImage image = indicator.grab().toImage();
    int filled = 0;
    for (int y = 0; y < image.height(); ++y) filled += image.pixelColor(39, y) == color;
    EXPECT_NEAR(filled / 600.0, height, 0.03) << value;
  }
}

}  // namespace
}  // namespace qelora::activex
