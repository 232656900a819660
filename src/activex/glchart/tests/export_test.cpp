#include <gmock/gmock.h>

#include <QClipboard>
#include <QGuiApplication>

#include "activex/glchart/tests/chart_fixture.h"
#include "platform/numbers.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::glchart {
namespace {

QStringList Rows(CGlchartCtrl& chart) {
  chart.PushDataToClipBoard();
  return QGuiApplication::clipboard()->text().replace(platform::UserDecimalSeparator(), '.').split('\n').filter("\t");
}

TEST_F(Glchart, NumpyReadsTheSavedParabola) {
  chart_.Paint(Samples(101, [](int x) { return x * x; }));
  chart_.SetCommentSTR("проба\n");
  const QString path = test::ScratchPath("parabola.dtu");
  ASSERT_EQ(chart_.SaveGLDataToFile(path), 0);

  const QByteArray bytes = test::ReadFile(path);
  EXPECT_TRUE(bytes.startsWith("\xEF\xBB\xBF#TydeYData 0 #TypeXAxis 0 #TypeYAxis 0 #MathLX -5.000000e-001 "))
      << "half a step before the first point";
  EXPECT_TRUE(bytes.contains(" \r\n#ind 0 #ClrGrf 255 #LineWidth 1 \r\nпроба\r\n0.000000\t0.000000\r\n"));
  EXPECT_THAT(test::PythonNumbers("import sys, numpy\n"
                                  "rows = numpy.loadtxt(sys.argv[1], encoding='utf-8-sig', skiprows=3)\n"
                                  "print(len(rows), *rows[-1])",
                                  {path}),
              testing::ElementsAre(100, 99, 9801));
  EXPECT_EQ(chart_.SaveGLDataToFile(path + "/below_a_file.dtu"), -1);
}

TEST_F(Glchart, TheHeaderTellsTheScalesAndTheWindowOnScreen) {
  Load(100, [](int i) { return i; });
  chart_.SetTypeXAxis(1);
  chart_.SetTypeYData(1);  // Which chooses the scale of decibels.
  EXPECT_EQ(chart_.TypeYAxis(), 2);
  chart_.ShowX(10, 50);
  chart_.ShowY(-20, 40);
  const formats::DtuGraphHeader header = chart_.DtuHeader();
  EXPECT_THAT((std::array{header.type_y_data, header.type_x_axis, header.type_y_axis}), testing::ElementsAre(1, 1, 2));
  EXPECT_NEAR(header.window.x_span, 5, 1e-9);
  EXPECT_NEAR(header.window.y_start, -20, 1e-9);
  EXPECT_NEAR(header.window.y_span, 60, 1e-9);
}

TEST_F(Glchart, TheTableHoldsTheVisiblePointsOfTheShownCurves) {
  chart_.SetNumber(3);
  Load(70000, [](int i) { return i == 11 ? NAN : 0.5; });
  chart_.SetInd(2);
  chart_.SetValid(1);
  chart_.Paint(std::vector{1.F, 7.F});
  EXPECT_EQ(Rows(chart_).size(), 65500);
  chart_.SetMathdx(4);
  chart_.SetMathlx(10);
  EXPECT_THAT(Rows(chart_), testing::ElementsAre("10.000000\t0.500000\t7.000000", "11.000000\tnan\t7.000000",
                                                 "12.000000\t0.500000\t7.000000", "13.000000\t0.500000\t7.000000",
                                                 "14.000000\t0.500000\t7.000000"));
}

TEST_F(Glchart, TheTableTellsAllPointsApartHoweverFarTheyLieInALongRecord) {
  constexpr int kPoints = 500'000;
  constexpr double kRateHz = 25'000;
  Load(kPoints, [](int i) { return 1'000'000 + i; });
  chart_.SetXfirst(90);
  chart_.SetXend(90 + kPoints / kRateHz);
  chart_.ShowX(99.99999, 100.00014);
  EXPECT_THAT(Rows(chart_), testing::ElementsAre("100.000000\t1250000.000000", "100.000040\t1250001.000000",
                                                 "100.000080\t1250002.000000", "100.000120\t1250003.000000"));
}

TEST_F(Glchart, RowsAreChosenAndNamedByTheXThatIsShown) {
  Load(5, [](int i) { return i; });
  chart_.SetTypeXAxis(1);
  chart_.Paint(Samples(5, [](int i) { return i; }));
  chart_.SetMathlx(0);
  chart_.SetMathdx(10);
  EXPECT_EQ(Rows(chart_).first(), "1.000000\t1.000000");

  chart_.SetAltCoords(1);
  chart_.SetTypeXAxis(0);
  chart_.AltC(std::vector{100.F, 200.F, 400.F, 800.F, 1600.F});
  chart_.SetXend(2000);
  chart_.SetMathdx(700);
  chart_.SetMathlx(150);
  EXPECT_THAT(Rows(chart_),
              testing::ElementsAre("200.000000\t1.000000", "400.000000\t2.000000", "800.000000\t3.000000"));

  chart_.SetAltCoords(2);
  chart_.AltDate(std::vector{45000.25, 45000.5});
  EXPECT_EQ(Rows(chart_).last(), "12:00:00\t2.000000");
  chart_.SetPx(1);
  QTest::keyClick(&chart_, Qt::Key_T);
  EXPECT_EQ(QGuiApplication::clipboard()->text(), "\n12:00:00 15/03/2023\ny=   1.00\n\n");
}

TEST_F(Glchart, TheCursorReadsTheValueWhoseBandFillsThePlot) {
  Load(5, [](int i) { return i; });
  chart_.SetAltCoords(1);
  chart_.SetTypeXAxis(0);
  chart_.AltC(std::vector{0.F, 1.F, 2.F, 100.F, 101.F});
  for (const double from : {3, 45, 90}) {
    chart_.ShowX(from, from + 8);
    QTest::keyClick(&chart_, Qt::Key_T);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "\nx=   2.00\ny=   2.00\n\n") << from;
  }
}

TEST_F(Glchart, KeysCopyUnderARussianLayoutAndFormatsAreSafe) {
  const auto press = [&](char32_t letter) {
    QKeyEvent event(QEvent::KeyPress, static_cast<int>(letter), Qt::NoModifier);
    QCoreApplication::sendEvent(&chart_, &event);
  };
  chart_.SetNumber(2);
  Load(100, [](int i) { return 10 * i; });
  chart_.SetPx(3);
  chart_.Formatxy("Спектр");
  chart_.FormatY("%s %n %.1f %");
  const QString header = "Спектр\nx=   3.00\n%s %n 30.0 %\n\n";
  press(U'Е');
  EXPECT_EQ(QGuiApplication::clipboard()->text(), header);
  press(U'Т');
  EXPECT_TRUE(QGuiApplication::clipboard()->text().startsWith(header + "0.000000\t0.000000\n1.000000\t10.000000\n"));
  press(U'С');
  EXPECT_EQ(QGuiApplication::clipboard()->image(), Picture());
}

}  // namespace
}  // namespace qelora::glchart
