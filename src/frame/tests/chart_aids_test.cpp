#include <gmock/gmock.h>

#include <cmath>

#include "activex/glchart/glchart_ctrl.h"
#include "activex/grid/grid_ctrl.h"
#include "frame/chart_link.h"
#include "frame/decade_text.h"
#include "frame/fitted_range.h"
#include "support/input.h"

namespace qelora::frame {
namespace {

/// A thousand points from 0 to 100, all in view.
void ShowThousandPoints(auto& chart) {
  chart.resize(600, 300);
  chart.SetSize(1000);
  chart.SetXfirst(0);
  chart.SetXend(100);
  chart.SetMathlx(0);
  chart.SetMathdx(100);
  chart.show();
}

TEST(DecadeTexts, TakeTheUnitThatSuitsEachRate) {
  EXPECT_EQ(DecadeTexts(2e6, 3).join('|'), "  2 МГц|200.0 кГц|20.0 кГц");
  EXPECT_EQ(DecadeTexts(1000).join('|'), "1.0 кГц|100.00 Гц|10.00 Гц|1.00 Гц|0.100 Гц");
  EXPECT_EQ(DecadeTexts(0.5).join('|'), "0.500 Гц|50.000 мГц|5.000 мГц|0.500 мГц|50.000 мкГц");
  EXPECT_TRUE(DecadeTexts(0).isEmpty());
}

TEST(FittedRange, HoldsTheVisiblePointsWithUnequalMargins) {
  std::vector<float> curve(1000);
  curve[249] = curve[751] = 50;
  curve[250] = -1;
  curve[750] = 1;
  curve[500] = INFINITY;
  grid::CGridCtrl chart;
  ShowThousandPoints(chart);
  chart.SetMathdx(50);
  chart.SetMathlx(25);
  FitChartTo(chart, curve);
  EXPECT_NEAR(chart.Mathly(), -1.22, 1e-9);
  EXPECT_NEAR(chart.Mathdy(), 2.42, 1e-9);

  EXPECT_NEAR(FitRange(std::vector{3.0f, 3.0f})->span, 0.121, 1e-9);
  EXPECT_FALSE(FitRange(std::vector{NAN}));
  EXPECT_EQ(PointsInView(curve, -0.5, 9).size(), 1000u);
  EXPECT_EQ(PointsInView(curve, 2, NAN).size(), 1u);
}

template <typename Chart>
void ExpectChartsToFollowEachOther() {
  Chart first, second, third;
  for (Chart* chart : {&first, &second, &third}) ShowThousandPoints(*chart);
  ChartLink<Chart> link({&first, &second, &third});
  link.AlsoCopy([](const Chart& source, Chart& other) { other.SetClrGrd(source.ClrGrd()); });
  Chart* followed = nullptr;
  link.AfterFollowing([&](Chart& source) { followed = &source; });
  const auto expect_all_as = [&](Chart& source) {
    EXPECT_EQ(followed, &source);
    for (Chart* chart : {&first, &second, &third}) {
      EXPECT_NEAR(chart->Mathlx(), source.Mathlx(), 1e-6);
      EXPECT_NEAR(chart->Mathdx(), source.Mathdx(), 1e-6);
      EXPECT_EQ(chart->Px(), source.Px());
    }
  };

  first.SetMathdx(10);
  first.SetMathlx(85);
  first.SetPx(900);
  first.SetClrGrd(0x123456);
  QTest::keyClick(&first, Qt::Key_D);
  expect_all_as(first);
  EXPECT_EQ(third.Px(), 901);
  EXPECT_EQ(third.ClrGrd(), 0x123456u);

  // The wider view would not fit behind the start that the others have.
  second.SetMathlx(5);
  second.SetMathdx(15);
  second.SetMathdx(second.Mathdx() + 3);
  QTest::mouseClick(&second, Qt::LeftButton);
  expect_all_as(second);
  EXPECT_NEAR(first.Mathdx(), 18, 0.2);

  for (const int notches : {20, -300}) {
    for (const int x : {150, 250, 400, 550}) {
      test::TurnWheel(third, notches, {1.0 * x, 292});
      expect_all_as(third);
    }
  }
}

TEST(ChartLink, KeepsGridsTogether) {
  ExpectChartsToFollowEachOther<grid::CGridCtrl>();
}

TEST(ChartLink, KeepsGlchartsTogether) {
  ExpectChartsToFollowEachOther<glchart::CGlchartCtrl>();
}

TEST(ChartLink, KeepsLogarithmicAxesTogether) {
  glchart::CGlchartCtrl first, second;
  for (glchart::CGlchartCtrl* chart : {&first, &second}) {
    ShowThousandPoints(*chart);
    chart->SetTypeXAxis(1);
  }
  ChartLink<glchart::CGlchartCtrl> link({&first, &second});
  for (const int notches : {20, -300, 5}) {
    for (const int x : {150, 250, 400, 550}) {
      test::TurnWheel(first, notches, {1.0 * x, 292});
      glchart::GraphBlock shown{}, followed{};
      first.InWindPtr(shown);
      second.InWindPtr(followed);
      EXPECT_NEAR(followed.Mathlx, shown.Mathlx, 1e-6) << notches << " at " << x;
      EXPECT_NEAR(followed.Mathdx, shown.Mathdx, 1e-6) << notches << " at " << x;
    }
  }

  // From 10 to 40, with the span as a ratio on one chart and as a difference on the other.
  second.SetTypeXAxis(0);
  second.SetMathlx(0);
  second.SetMathdx(30);
  second.SetMathlx(10);
  link.Follow(second);
  EXPECT_NEAR(first.Mathdx(), 4, 1e-6);
  second.SetMathlx(50);
  link.Follow(first);
  EXPECT_NEAR(second.Mathlx(), 10, 1e-6);
  EXPECT_NEAR(second.Mathdx(), 30, 1e-6);
}

}  // namespace
}  // namespace qelora::frame
