#include <cmath>

#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/data_export.h"
#include "activex/glchart/model/layout.h"
#include "activex/glchart/model/readouts.h"
#include "activex/glchart/model/x_window.h"
#include "activex/glchart/model/y_window.h"
#include "activex/glchart/render/renderer.h"
#include "activex/glchart/tests/chart_fixture.h"
#include "platform/text.h"
#include "support/picture.h"

namespace qelora::glchart {
namespace {

bool CurveAt(const QImage& picture, QPoint point) {
  return !test::RedBounds(picture, QRect(point - QPoint(1, 1), QSize(3, 3))).isNull();
}

TEST_F(Glchart, OneSpikeAmongHalfAMillionPointsShowsInItsColumnWhileHidden) {
  SetYWindow(0, 10);
  for (const int line_type : {0, 1}) {
    for (const int fill : {0, 1}) {
      for (const int spike : {123457, 499998}) {
        chart_.SetTypeLine(line_type);
        chart_.SetTypeFill(fill);
        Load(500000, [&](int i) { return i == spike ? 9 : 1; });
        const QRect found = test::RedBounds(Picture(), QRect(InPlot(0, 1), InPlot(1, 0.7)));
        const QPoint tip = InPlot(spike / 500000.0, 0.9);
        EXPECT_EQ(found, QRect(tip, QPoint(tip.x(), InPlot(0, 0.7).y()))) << line_type << fill << " at " << spike;
      }
    }
  }
}

TEST_F(Glchart, EachStyleCoversItsOwnPixels) {
  // Four points, at 1/8, 3/8, 5/8 and 7/8 of the width.
  chart_.SetSize(4);
  chart_.SetXend(4);
  chart_.Paint(std::vector{2.F, 4.F, -4.F, NAN});
  SetYWindow(-5, 10);
  const struct {
    int line_type, fill, base;
    QPointF on, off;
  } cases[] = {{1, 0, 0, {0.25, 0.8}, {0.2, 0.7}},   {1, 0, 0, {0.5, 0.5}, {0.7, 0.1}},
               {0, 0, 0, {0.2, 0.7}, {0.2, 0.76}},   {0, 0, 0, {0.7, 0.1}, {0.8, 0.1}},
               {1, 1, 0, {0.25, 0.1}, {0.25, 0.85}}, {1, 1, 1, {0.6, 0.4}, {0.25, 0.4}},
               {0, 1, 1, {0.7, 0.2}, {0.7, 0.6}},    {1, 1, 2, {0.25, 0.95}, {0.25, 0.7}}};
  for (const auto& [line_type, fill, base, on, off] : cases) {
    chart_.SetTypeLine(line_type);
    chart_.SetTypeFill(fill);
    chart_.SetTypeGrf(base);
    EXPECT_TRUE(CurveAt(Picture(), InPlot(on.x(), on.y()))) << line_type << fill << base;
    EXPECT_FALSE(CurveAt(Picture(), InPlot(off.x(), off.y()))) << line_type << fill << base;
  }
}

TEST_F(Glchart, NumVisiblePointsEndsStepsButNotAPolyline) {
  Load(100, [](int) { return 1; });
  chart_.SetNumVisiblePoints(10);
  EXPECT_GT(test::RedBounds(Picture(), Plot()).right(), InPlot(0.98, 0).x());
  chart_.SetTypeLine(0);
  EXPECT_NEAR(test::RedBounds(Picture(), Plot()).right(), InPlot(0.11, 0).x(), 2);
  chart_.SetNumVisiblePoints(0);
  EXPECT_TRUE(test::RedBounds(Picture(), Plot()).isNull());
}

TEST_F(Glchart, PointByPointModeDrawsALoopOfManyPoints) {
  constexpr int kPoints = 10000;
  chart_.SetAltCoords(3);
  Load(kPoints, [](int i) { return 1 + 0.8 * std::sin(2 * M_PI * i / kPoints); });
  chart_.AltC(Samples(kPoints, [](int i) { return 5000 + 4000 * std::cos(2 * M_PI * i / kPoints); }));
  chart_.SetPx(kPoints / 8);
  const QImage picture = Picture();
  for (const QPointF on : {QPointF(0.1, 0.5), QPointF(0.9, 0.5), QPointF(0.5, 0.1), QPointF(0.5, 0.9)}) {
    EXPECT_TRUE(CurveAt(picture, InPlot(on.x(), on.y())));
  }
  EXPECT_FALSE(CurveAt(picture, InPlot(0.5, 0.5)));
}

TEST_F(Glchart, PointsAtTheirOwnCoordinatesAreJoinedBySteps) {
  Load(4, [](int point) { return point < 2 ? 0.5 : 1.5; });
  chart_.SetAltCoords(3);
  chart_.AltC(
      std::vector<float>{0, 0.25f * float(chart_.Mathdx()), 0.75f * float(chart_.Mathdx()), float(chart_.Mathdx())});
  chart_.SetTypeLine(0);
  // In either mode a value reaches from its own coordinate to the next.
  for (const int mode : {3, 1}) {
    chart_.SetAltCoords(mode);
    chart_.SetTypeXAxis(0);
    EXPECT_TRUE(CurveAt(Picture(), InPlot(0.5, 0.25))) << mode;
    EXPECT_FALSE(CurveAt(Picture(), InPlot(0.5, 0.5))) << mode;
  }
}

TEST_F(Glchart, ADecibelScaleWithoutAUnitIsNotMarked) {
  chart_.SetTypeYAxis(2);
  chart_.SetTextYAxis("");
  const QImage unmarked = Picture();
  chart_.SetTextYAxis("В");
  EXPECT_NE(Picture(), unmarked);
}

TEST_F(Glchart, ASuspendedChartKeepsItsPicture) {
  Load(100, [](int) { return 0.5; });
  const QImage before = Picture();
  chart_.SetInd(-5);
  chart_.Paint(std::vector{1.5F});
  EXPECT_EQ(Picture(), before);
  chart_.SetInd(-1);
  EXPECT_TRUE(CurveAt(Picture(), InPlot(0.5, 0.75)));
}

TEST(GlchartPicture, AtDoubleScaleItResolvesWhatLiesBetweenLogicalPixels) {
  ChartModel model;
  ASSERT_TRUE(model.SetSize(100000));
  model.SetClrGrf(kRed);
  model.SetTypeFill(1);
  model.SetMathlx(0);
  model.Settle({640, 400});
  const Axes axes(model);
  const auto spike_at = [&](double x, double y) {
    const int point = Truncate(axes.XToPointIndex(axes.PixelToX(x)));
    const double value = 2 * (axes.YToPixel(0) - y) / (axes.YToPixel(0) - axes.YToPixel(2));
    model.store.LoadCurve(0, Samples(100000, [&](int i) { return i == point ? value : 0; }));
    Renderer renderer;
    renderer.Render(model, 2);
    EXPECT_EQ(renderer.Picture().size(), QSize(1280, 800));
    return test::RedBounds(renderer.Picture(), QRect(200, 100, 1000, 400));
  };
  EXPECT_EQ(spike_at(299.75, 99.75), QRect(600, 200, 1, 300));
  EXPECT_EQ(spike_at(300.25, 100.25), QRect(601, 201, 1, 299));
}

QStringList Texts(const std::vector<Label>& labels) {
  QStringList texts;
  for (const Label& label : labels) texts << label.text;
  return texts;
}

void SetUpAxes(ChartModel& model, int x_mode, int x_scale, int y_scale, double y_start, double y_span) {
  ASSERT_TRUE(model.SetSize(31));
  model.SetXend(31000);
  model.SetAltCoords(x_mode);
  model.SetTypeXAxis(x_scale);
  model.SetTypeYAxis(y_scale);
  model.SetTextXAxis("Гц");
  model.SetTextYAxis("В");
  model.store.LoadCoordinates(Samples(31, [](int i) { return 20 * std::pow(10, i / 10.0); }));
  model.store.LoadDates(std::vector{45000.5});
  model.SetMathlx(0);
  model.SetMathdx(31000);
  model.SetMathly(y_start);
  model.SetMathdy(y_span);
}

TEST(GlchartScales, EveryKindOfAxisHasLabelsThatNeverOverlap) {
  const struct {
    int x_mode, x_scale, y_scale;
    double y_start, y_span;
    const char *x_label, *y_label;
  } cases[] = {{0, 0, 0, 0, 100, "10000", "60"},         {0, 1, 1, 0, 3, "10000", "100"},
               {0, 2, 2, -120, 130, "Гц", "дБ"},         {1, 0, 1, -38, 76, "Гц", "1"},
               {1, 1, 1, 0.1, 0.5, "1k", "3"},           {1, 2, 0, 1e9, 10, "Гц", "1000000004"},
               {2, 0, 0, -1e-3, 2e-3, "15/03/2023", "0"}};
  for (const auto& c : cases) {
    for (const auto& [size, font_size] : {std::pair(QSize(800, 450), 12), {{330, 260}, 12}, {{1900, 1000}, 26}}) {
      SCOPED_TRACE(testing::Message() << c.x_mode << c.x_scale << c.y_scale << " in " << size.width());
      ChartModel model;
      SetUpAxes(model, c.x_mode, c.x_scale, c.y_scale, c.y_start, c.y_span);
      model.SetFontSize(font_size);
      model.Settle(size);
      const QFontMetrics metrics(LabelFont(model.block));
      const Scale x = MakeXScale(model, metrics);
      const Scale y = MakeYScale(model, metrics);
      EXPECT_TRUE(x.lines.size() >= 2 && y.lines.size() >= 2 && x.labels.size() >= 3 && y.labels.size() >= 2);
      if (size.width() == 800) {
        EXPECT_TRUE(Texts(x.labels).contains(c.x_label)) << Texts(x.labels).join(' ').toStdString();
        EXPECT_TRUE(Texts(y.labels).contains(c.y_label)) << Texts(y.labels).join(' ').toStdString();
      }
      QRegion taken;
      for (const Scale* scale : {&x, &y}) {
        for (const auto& [origin, text] : scale->labels) {
          const QRect box = metrics.tightBoundingRect(text).translated(origin);
          EXPECT_TRUE(QRect(QPoint(), size).contains(box) && !taken.intersects(box)) << text.toStdString();
          taken += box;
        }
      }
    }
  }
}

/// Whether each label stands at the value that it names, and on a line when `lines` are given.
void ExpectLabelsInPlace(std::span<const Label> labels, const std::function<double(double)>& place_of,
                         const std::function<double(const Label&)>& place, std::span<const GridLine> lines) {
  int numbers = 0;
  for (const Label& label : labels) {
    bool is_number = false;
    const double pixel = place_of(label.text.toDouble(&is_number));
    if (!is_number) continue;
    ++numbers;
    EXPECT_NEAR(place(label), pixel, 1) << label.text.toStdString();
    const auto is_here = [&](const GridLine& line) { return std::abs(line.pixel - pixel) < 1; };
    EXPECT_TRUE(lines.empty() || std::ranges::any_of(lines, is_here)) << label.text.toStdString();
  }
  EXPECT_GE(numbers, 2);
}

TEST(GlchartScales, ReadOutsTablesAndLabelsAgreeWithTheDataAtEveryZoom) {
  constexpr int kPoints = 1000;
  for (const double rate_hz : {0.5, 16.0, 25'600.0}) {
    for (const XScale x_scale : {XScale::kLinear, XScale::kLogarithmic, XScale::kOctave}) {
      for (const YScale y_scale : {YScale::kLinear, YScale::kLogarithmic, YScale::kDecibel}) {
        for (const auto& [from, to] : {std::pair(0.0, 1.0), {0.3, 0.7}, {0.5, 0.55}, {0.01, 0.1}}) {
          SCOPED_TRACE(testing::Message()
                       << rate_hz << " Hz, scales " << int(x_scale) << int(y_scale) << " at " << from);
          ChartModel model;
          ASSERT_TRUE(model.SetSize(kPoints));
          model.SetXend(rate_hz);
          model.SetTypeYAxis(int(y_scale));
          model.SetReference(1);
          platform::WriteField(model.block.FormatX, u"%.4g");
          platform::WriteField(model.block.FormatY[0], u"%.4g");
          // The value of each point is its X.
          model.LoadCurve(Samples(kPoints, [&](int i) { return i * rate_hz / kPoints; }));
          // The view stays when the scale changes.
          ShowX(model, {from * rate_hz, to * rate_hz});
          model.SetTypeXAxis(int(x_scale));
          ShowY(model, {std::max(from, 1e-3) * rate_hz, to * rate_hz});
          model.Settle({900, 600});

          const double half_step = rate_hz / kPoints / 2;
          EXPECT_NEAR(ShownX(model.block).from, std::max(from * rate_hz, half_step), half_step * 1.01);
          EXPECT_NEAR(ShownX(model.block).to, to * rate_hz, 3.01 * half_step);
          for (const double share : {0.01, 0.33, 0.99}) {
            model.SetPx(Truncate(kPoints * std::lerp(from, to, share)));
            model.Settle({900, 600});
            EXPECT_EQ(CursorXText(model), CurveValueText(model.block, 0, model.store.Curve(0)[model.block.Px]));
          }
          const QStringList rows = BuildDataTable(model).split('\n', Qt::SkipEmptyParts);
          EXPECT_NEAR(rows.size(), kPoints * (to - from), 2);
          for (const QString& row : rows) {
            const QList<QString> cells = row.split('\t');
            EXPECT_NEAR(cells[0].toDouble(), cells[1].toDouble(), 1e-5 * rate_hz);
          }

          const QFontMetrics metrics(LabelFont(model.block));
          const Axes axes(model);
          const Scale x = MakeXScale(model, metrics);
          const Scale y = MakeYScale(model, metrics);
          ExpectLabelsInPlace(
              x.labels, [&](double v) { return axes.XToPixel(v); }, [](const Label& l) { return l.origin.x(); },
              x_scale == XScale::kLogarithmic ? x.lines : std::vector<GridLine>());
          ExpectLabelsInPlace(
              y.labels,
              [&](double v) { return y_scale == YScale::kDecibel ? axes.ScaleYToPixel(v) : axes.YToPixel(v); },
              [&](const Label& l) { return l.origin.y() - metrics.capHeight() / 2; }, y.lines);
        }
      }
    }
  }
}

TEST(GlchartReadouts, TheyWrapAndPushThePlotDown) {
  ChartModel model;
  ASSERT_TRUE(model.SetNumber(60));
  model.block.Valid[1] = 1;
  model.Settle({400, 300});
  EXPECT_EQ(model.block.PlotTop, 18);
  model.block.Valid.fill(1);
  model.Settle({400, 300});
  EXPECT_EQ(model.block.ReadoutRows, 5);
  EXPECT_LT(Readouts(model, QFontMetrics(LabelFont(model.block))).back().label.origin.y(), model.block.PlotTop);
}

TEST(GlchartReadouts, TheyAreTrueAlsoBelowTheLimitsOfTheView) {
  ChartModel model;
  model.block.MakeUpor = 1;
  model.SetUporNis(-150);
  model.LoadCurve(std::vector{-170.0F});
  model.Settle({400, 300});
  EXPECT_EQ(Readouts(model, QFontMetrics(LabelFont(model.block))).at(1).label.text, "y=-170.00");
}

TEST(GlchartReadouts, PointsThatShareADateGetMilliseconds) {
  ChartModel model;
  ASSERT_TRUE(model.SetSize(10));
  model.SetAltCoords(2);
  model.store.LoadDates(std::vector<double>(10, 45000.5));
  model.LoadCurve(std::vector{NAN});
  model.SetPx(3);
  model.Settle({400, 300});
  const auto readouts = Readouts(model, QFontMetrics(LabelFont(model.block)));
  EXPECT_EQ(readouts.at(0).label.text, "12:00:00.300 15/03/2023");
  EXPECT_EQ(readouts.at(1).label.text, "NaN");

  // So do points that follow each other within a second.
  std::vector<double> dates(10, 45000.5);
  for (int i = 0; i < 10; ++i) dates[i] += i * 0.25 / 86'400;
  model.store.LoadDates(dates);
  EXPECT_EQ(CursorXText(model), "12:00:00.750 15/03/2023");

  // Five a second, dated to the second.
  for (int i = 0; i < 10; ++i) dates[i] = 45000.5 + i / 5 / 86'400.0;
  model.store.LoadDates(dates);
  EXPECT_EQ(CursorXText(model), "12:00:00.600 15/03/2023");
  EXPECT_THAT(BuildDataTable(model).toStdString(), testing::HasSubstr("\n12:00:00.600\t"));
  const Scale scale = MakeXScale(model, QFontMetrics(LabelFont(model.block)));
  EXPECT_THAT(scale.labels, testing::Contains(testing::Field(&Label::text, "12:00:00.800")));

  // Only neighbours share a second: an hour comes twice after summer time.
  for (int i = 0; i < 10; ++i) dates[i] = 45000.5 + i % 5 * 720 / 86'400.0;
  model.store.LoadDates(dates);
  EXPECT_EQ(CursorXText(model), "12:36:00 15/03/2023");
}

TEST(GlchartReadouts, DatesAreRoundedToASecondUnlessTheyFollowEachOtherWithinOne) {
  ChartModel model;
  model.SetAltCoords(2);
  const auto cursor_text = [&](double time_s, double step_s) {
    std::vector<double> dates(10);
    for (int i = 0; i < 10; ++i) dates[i] = 45000 + (time_s + i * step_s) / 86'400;
    model.store.LoadDates(dates);
    return CursorXText(model);
  };
  EXPECT_EQ(cursor_text(86'399.7, 0.1), "23:59:59.700 15/03/2023");
  EXPECT_EQ(cursor_text(86'399.7, 1), "00:00:00 16/03/2023");
  for (int second = 0; second < 60; ++second) {
    EXPECT_EQ(cursor_text(second, 1), QString::asprintf("00:00:%02d 15/03/2023", second));
  }

  // A pause, or the hour that repeats after summer time, says nothing about the others.
  const struct {
    double step_s;
    double leap_s;
    const char* text;
  } leaps[] = {{0.25, 3600, "00:00:00.750 15/03/2023"}, {1, -5, "00:00:03 15/03/2023"}};
  for (const auto& [step_s, leap_s, text] : leaps) {
    std::vector<double> dates(10);
    for (int i = 0; i < 10; ++i) dates[i] = 45000 + (i * step_s + (i < 5 ? 0 : leap_s)) / 86'400;
    model.store.LoadDates(dates);
    model.SetPx(3);
    EXPECT_EQ(CursorXText(model), text);
  }
}

}  // namespace
}  // namespace qelora::glchart
