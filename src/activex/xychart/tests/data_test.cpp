#include <QClipboard>

#include "activex/xychart/tests/xychart_fixture.h"
#include "support/home.h"

namespace qelora::xychart {
namespace {

using Floats = std::vector<float>;

TEST_F(Xychart, LoadedArraysFollowTheDirectionOfTime) {
  chart.SetNumPoints(3);
  chart.PutXYPoints(Floats{1, 2, 3, 4}, Floats{5, 6});
  EXPECT_EQ(Stored(kX), Floats({3, 2, 1}));
  EXPECT_EQ(Stored(kY), Floats({6, 6, 5}));
  EXPECT_EQ(chart.CurNumPoints(), 3);
  chart.SetLeftRight(true);
  EXPECT_EQ(chart.UporZVerh(), 3);
  chart.PutZPointsNet(Floats{1, 2, 3}.data());
  EXPECT_EQ(Stored(kZ), Floats({1, 2, 3}));
  chart.ResetPlotter();
  EXPECT_EQ(Stored(kZ), Floats(3));
  EXPECT_EQ(chart.CurNumPoints(), 0);
}

TEST_F(Xychart, AFixedCurveSlidesAndAFreeOneGrowsWithItsTimeAxis) {
  chart.SetNumPoints(3);
  for (int i = 1; i <= 5; ++i) chart.PutNewPoint(i, 0);
  EXPECT_EQ(Stored(kX), Floats({5, 4, 3}));
  EXPECT_EQ(chart.CurNumPoints(), 3);

  chart.SetFixedTime(false);
  chart.SetLeftRight(true);
  chart.SetDeltaT(0.5);
  chart.PutNewPoint(6, 0);
  EXPECT_EQ(Stored(kX), Floats({6, 5, 4, 3}));
  EXPECT_EQ(Floats({chart.UporZNis(), chart.UporZVerh(), chart.MathLZ(), chart.MathDZ()}), Floats({0, 2, 0, 2}));
}

TEST_F(Xychart, PointsThatWereCutOffDoNotComeBackWhenTheCurveGrows) {
  chart.SetNumPoints(4);
  for (int i = 1; i <= 6; ++i) chart.PutNewPointXYZ(i, 0, i);
  chart.SetFixedTime(false);
  chart.SetCurNumPoints(1);
  for (int i = 7; i <= 10; ++i) chart.PutNewPoint(i, 0);
  EXPECT_EQ(Stored(kX), Floats({10, 9, 8, 7, 6}));
  EXPECT_EQ(Stored(kZ), Floats({6, 5, 0, 0, 0}));
  chart.PutXPoints(Floats{1, 2});
  EXPECT_EQ(Stored(kX), Floats({2, 2, 2, 2, 1}));
}

TEST_F(Xychart, TheFileHoldsEveryPointOldestFirst) {
  StreamHelix();
  chart.SetCommentSTR("Окружность");
  const QString path = test::ScratchPath("circle.dtu");
  ASSERT_EQ(chart.SaveDateToFile(path), 0);
  const QByteArray bytes = test::ReadFile(path);
  EXPECT_TRUE(bytes.startsWith("\xEF\xBB\xBFОкружность\r\n\r\n"));
  const QStringList rows = QString(bytes).split("\r\n").mid(8);
  ASSERT_EQ(rows.size(), 361);
  EXPECT_EQ(rows[0], "-359.000000\t1.000000\t0.000000\t0.000000");
  EXPECT_TRUE(rows[359].startsWith("0.000000\t"));
  for (const QString& row : rows.first(360)) {
    const QStringList fields = row.split('\t');
    EXPECT_NEAR(std::hypot(fields[1].toDouble(), fields[2].toDouble()), 1, 2e-6);
  }
}

TEST_F(Xychart, AFileSurvivesLoadingAndSavingAgain) {
  StreamHelix();
  chart.PutNewPoint(NAN, INFINITY);
  chart.PutNewPoint(2e-7f, 3);
  for (const int line : {-1, 7, 8, 9}) {
    chart.SetCommentIND(line);
    chart.SetCommentSTR("два\nряда");
  }
  const QString first = test::ScratchPath("first.dtu");
  const QString second = test::ScratchPath("second.dtu");
  ASSERT_EQ(chart.SaveDateToFile(first), 0);
  CXychartCtrl copy;
  ASSERT_EQ(copy.LoadDataFromFile(first), 0);
  EXPECT_EQ(copy.CurNumPoints(), 362);
  EXPECT_EQ(copy.model().points[kX][0], 2e-7f);
  ASSERT_EQ(copy.SaveDateToFile(second), 0);
  EXPECT_TRUE(test::ReadFile(second) == test::ReadFile(first));
}

TEST_F(Xychart, BadFilesGiveWhatIsWholeOrChangeNothing) {
  const QString missing = test::ScratchPath("here") + "/no/file.dtu";
  EXPECT_EQ(chart.SaveDateToFile(missing), -1);
  EXPECT_EQ(chart.LoadComments(missing), -1);
  EXPECT_EQ(chart.LoadDataFromFile(missing), -1);
  EXPECT_EQ(chart.NumPoints(), 100);

  const QString torn = test::WriteFile(test::ScratchPath("torn.dtu"), "1\n\n\n\n\n\n\n\n0 1 2 3\n0 4 5 6 0 7 x 8 9 0");
  EXPECT_EQ(chart.LoadComments(torn), 0);
  EXPECT_EQ(chart.model().comments[0], "1");
  EXPECT_EQ(chart.NumPoints(), 100);
  EXPECT_EQ(chart.LoadDataFromFile(torn), 0);
  EXPECT_EQ(Stored(kX), Floats({4, 1}));
}

TEST_F(Xychart, CtrlNCopiesTheDataAndCtrlCThePicture) {
  QClipboard& clipboard = *QApplication::clipboard();
  chart.SetNumPoints(2);
  chart.SetLeftRight(true);
  chart.PutXYZPoints(Floats{1, 2}, Floats{3, 4}, Floats{5, 6});
  chart.SetCommentIND(8);
  chart.SetCommentSTR("девятый");
  QTest::keyClick(&chart, Qt::Key_Control);
  QTest::keyClick(&chart, Qt::Key_N);
  QTest::keyClick(&chart, Qt::Key_C);
  EXPECT_EQ(clipboard.text(),
            "девятый\nT=%7.2f\tX=%7.2f\tY=%7.2f\tZ=%7.2f\n"
            "0.000000\t1.000000\t3.000000\t5.000000\n1.000000\t2.000000\t4.000000\t6.000000\n");
  QTest::keyClick(&chart, Qt::Key_C, Qt::ControlModifier);
  EXPECT_EQ(clipboard.image().size(), chart.size());
}

TEST_F(Xychart, StoredPropertiesComeBack) {
  chart.SetNumPoints(23000);
  chart.SetLeftRight(true);
  chart.SetUporZVerh(7);
  const QVariantMap stored = chart.SaveProperties();
  EXPECT_EQ(stored["ClrGrfEng"], chart.ClrGrfEnd());
  CXychartCtrl copy;
  copy.LoadProperties(stored);
  EXPECT_EQ(copy.NumPoints(), 23000);
  EXPECT_EQ(copy.UporZVerh(), 7);
  EXPECT_EQ(copy.SaveProperties(), stored);
}

}  // namespace
}  // namespace qelora::xychart
