#include <gtest/gtest.h>

#include <cmath>

#include "activex/polar/painting.h"
#include "activex/polar/polar_ctrl.h"
#include "support/input.h"
#include "support/picture.h"

namespace qelora::polar {
namespace {

class Polar : public testing::Test {
 protected:
  Polar() {
    plot_.resize(600, 500);
    plot_.FormatValue("");
  }

  /// Spreads the values evenly round the turn.
  void Draw(const std::vector<float>& values) {
    plot_.SetSize(values.size());
    plot_.SetAngleLast(360 - 360.0 / values.size());
    plot_.Paint(values);
    picture_ = plot_.grab().toImage();
  }

  /// The pixel at a share of the rim's radius.
  QPoint At(double degrees, double share) const {
    const Disc disc = plot_.CurrentDisc();
    const double radians = degrees * M_PI / 180;
    return (disc.centre() + share * disc.radius() * QPointF(std::cos(radians), -std::sin(radians))).toPoint();
  }

  bool CurvePasses(double degrees, double share) const {
    return !test::RedBounds(picture_, {At(degrees, share) - QPoint(1, 1), QSize(3, 3)}).isNull();
  }

  CPolarCtrl plot_;
  QImage picture_;
};

TEST_F(Polar, ConstantIsACircleHoweverManyPointsItHas) {
  for (const int points : {1, 5, 1000, 131'072}) {
    Draw(std::vector<float>(points, 7));
    ASSERT_EQ(plot_.CurrentDisc().rim_value(), 8);
    for (int degrees = 0; degrees < 360; degrees += 7) {
      EXPECT_TRUE(CurvePasses(degrees, 7.0 / 8)) << points << " points, " << degrees;
      EXPECT_FALSE(CurvePasses(degrees, 0.85) || CurvePasses(degrees, 0.9)) << points << " points, " << degrees;
    }
  }
}

TEST_F(Polar, OneRaisedSampleShowsAtItsAngle) {
  std::vector<float> values(131'072, 1);
  values[values.size() * 130 / 360] = 2;
  Draw(values);
  for (int degrees = 0; degrees < 360; degrees += 2) EXPECT_EQ(CurvePasses(degrees, 0.98), degrees == 130) << degrees;
}

TEST_F(Polar, CentreIsTheLowestNegativeValueAndWhatIsNoNumberIsAGap) {
  for (const std::size_t points : {360, 36'000}) {
    std::vector<float> values(points, 1);
    std::fill_n(values.begin() + points / 4, points / 12, NAN);
    std::fill_n(values.begin() + points / 2, points / 12, INFINITY);
    values[points * 3 / 4] = -3;
    Draw(values);
    EXPECT_EQ(plot_.CurrentDisc().centre_value(), -3);
    const double share = 4 / (plot_.CurrentDisc().rim_value() + 3);
    EXPECT_TRUE(CurvePasses(85, share) && CurvePasses(125, share) && CurvePasses(270, 0));
    EXPECT_FALSE(CurvePasses(105, share) || CurvePasses(195, share));
  }
}

TEST_F(Polar, DrawsItsScaleWhateverTheCurve) {
  const std::vector<float> curves[] = {{}, {0, 0, 0}, {NAN, NAN}, {-2, -2}, {3e38f, -3e38f}, {1e-42f}};
  for (const std::vector<float>& values : curves) {
    Draw(values);
    EXPECT_EQ(picture_.pixel(At(180, 0.9)), kScaleColour) << testing::PrintToString(values);
    QTest::keyClick(&plot_, Qt::Key_Left);
    QTest::mouseClick(&plot_, Qt::LeftButton, {}, At(0, 1));
  }
}

TEST_F(Polar, WheelHasTheTeethAskedFor) {
  const auto count_teeth = [this] {
    Draw({});
    int teeth = 0;
    bool on_tip = true;
    for (double degrees = 0; degrees < 360; degrees += 0.1) {
      if (picture_.pixel(At(degrees, 0.86)) == kWheelColour) on_tip = false;
      if (picture_.pixel(At(degrees + 0.1, 0.96)) == kWheelColour) teeth += !std::exchange(on_tip, true);
    }
    return teeth;
  };
  for (const int teeth : {3, 17, 60}) {
    plot_.SetTeeth(teeth);
    EXPECT_EQ(count_teeth(), teeth);
  }
  plot_.SetTeeth(60, false);
  EXPECT_EQ(count_teeth(), 0);
}

TEST_F(Polar, MouseAndKeysMoveTheCursor) {
  Draw({10, 11, 12, 13, 14, 15, 16, 17});
  plot_.FormatAngle("Фаза %.0f");
  plot_.FormatValue("%s %.1f");
  const auto readouts = [this] { return plot_.AngleText() + ", " + plot_.ValueText(); };
  QTest::mousePress(&plot_, Qt::LeftButton, {}, At(100, 0.5));
  EXPECT_EQ(readouts(), "Фаза 90, %s 12.0");
  test::MoveMouse(plot_, At(345, 0.5), Qt::LeftButton);
  EXPECT_EQ(readouts(), "Фаза 0, %s 10.0");
  QTest::keyClick(&plot_, Qt::Key_Left);
  EXPECT_EQ(readouts(), "Фаза 315, %s 17.0");
  QTest::keyClick(&plot_, Qt::Key_Right);
  QTest::keyClick(&plot_, Qt::Key_Up);
  EXPECT_EQ(readouts(), "Фаза 45, %s 11.0");
}

}  // namespace
}  // namespace qelora::polar
