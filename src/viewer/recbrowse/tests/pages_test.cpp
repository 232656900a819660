#include <QClipboard>
#include <QMenuBar>
#include <QTextBlock>
#include <numeric>

#include "activex/cgramma/cgramma.h"
#include "platform/bytes.h"
#include "support/typed_numbers.h"
#include "viewer/recbrowse/tests/viewer.h"

namespace qelora::recbrowse {
namespace {

using test::Control;
using testing::ElementsAre;

class Pages : public Viewer {
 protected:
  QScrollBar& GraphBar() { return Control<QScrollBar>(View(), "graph_scroll"); }

  /// The X and the values at the graph's cursor.
  QStringList Readouts() {
    QTest::keyClick(&Chart(), Qt::Key_T);
    return QApplication::clipboard()->text().split('\n', Qt::SkipEmptyParts);
  }

  static void TypeInto(CellGrid& grid, Cell cell, const QString& text, Qt::Key end = Qt::Key_Return) {
    QTest::mouseDClick(grid.viewport(), Qt::LeftButton, {}, grid.CellRect(cell).center());
    auto& editor = Control<QLineEdit>(grid, "cell_editor");
    if (!editor.isVisible()) return;
    if (!text.isNull()) editor.setText(text);
    QTest::keyClick(&editor, end);
  }

  /// Presses a button of the spectrogram, and opens the table that it saves. Returns the heading.
  QString OpenSlice(CRecbrowseView& view, const char* button) {
    const QString path = test::ScratchPath(QString("slice%1.x").arg(frame_->Views().size()));
    test::ChooseFile([&] { Control<QPushButton>(view, button).click(); }, path);
    return Open(path + ".dtu").Description().value(0);
  }
};

TEST_F(Pages, GraphTableAndStatisticsNameTheSameSamplesOfALongRamp) {
  Open(Pair("ramp", "FRQ 1000\nFORMAT f2", "np.arange(3000000, dtype='<f4')"));
  for (const int first : {1'250'000, 2'500'000, 0}) {
    SCOPED_TRACE(first);
    Chart();
    GraphBar().setValue(first);
    // The cursor is swept along by the edge of the window.
    const int cursor = first == 0 ? 499'999 : first;
    const QStringList readouts = Readouts();
    EXPECT_TRUE(readouts.value(0).endsWith(QString::asprintf("+  %8.6f с", cursor / 1000.0)));
    EXPECT_EQ(readouts.value(1), QString("tone %1 g").arg(cursor));
    EXPECT_EQ(Grid().verticalScrollBar()->value(), cursor);
    EXPECT_EQ(Grid().Selection(), (CellBlock{{cursor, 0}, {cursor, 1}}));
    EXPECT_EQ(Figure(7, 1), first);
    EXPECT_EQ(Figure(8, 1), first + 499'999);
    EXPECT_EQ(Figure(7, 0), first / 1000);
  }
  for (const int row : {0, 2'999'999, 1'000'001}) {
    Grid().verticalScrollBar()->setValue(row);
    EXPECT_EQ(Readouts().value(1), QString("tone %1 g").arg(row));
  }

  test::TurnWheel(Chart(), 100, {Chart().width() / 2.0, Chart().height() - 5.0});
  const int shown = GraphBar().pageStep();
  EXPECT_LT(shown, 100'000);
  GraphBar().triggerAction(QScrollBar::SliderToMaximum);
  GraphBar().triggerAction(QScrollBar::SliderPageStepSub);
  EXPECT_EQ(Figure(7, 1), 3'000'000 - 2 * shown);
  EXPECT_EQ(Figure(8, 1), 2'999'999 - shown);
}

TEST_F(Pages, TheGraphAndTheTableNameTheSameTimes) {
  const struct {
    const char* rate;
    const char* in_table;
    const char* in_graph;
  } cases[] = {{"4", "2011/03/05  14:07:09:750", "14:07:09.750 05/03/2011"},
               {"1", "2011/03/05  14:07:12:000", "14:07:12 05/03/2011"},
               {"0.8", "2011/03/05  14:07:12:750", "14:07:12 05/03/2011"}};
  for (const auto& [rate, in_table, in_graph] : cases) {
    Open(Pair(QString("every %1").arg(rate), QByteArray("DATE 05-03-2011\nSTART 14:07:09\nFRQ ") + rate,
              "np.arange(14405, dtype='<i2')"));
    Grid().verticalScrollBar()->setValue(3);
    EXPECT_EQ(Grid().Text({3, 0}), in_table);
    EXPECT_EQ(Readouts().value(0), in_graph);
  }
}

TEST_F(Pages, TheGraphTakesItsLookFromTheFileAndDrawsEachPointAtItsOwnX) {
  Open(Table("levels.dtu",
             "#TydeYData 1 #TypeXAxis 1 #TypeYAxis 2 #MathLX 20 #MathDX 2 #MathLY -10 #MathDY 80 #ClrFon 255\n"
             "#ind 0 #ClrGrf 65280 #LineWidth 3\nf\t100%d\nГц\tдБ(1.0 мкВ)\n0 1\n10 2\n20 3\n30 4\n40 5\n50 6\n"));
  Chart().SetInd(0);
  EXPECT_THAT(
      (std::array<double, 7>{1.0 * Chart().TypeYData(), 1.0 * Chart().TypeXAxis(), Chart().Mathly(), Chart().Mathdy(),
                             1.0 * Chart().ClrFon(), 1.0 * Chart().ClrGrf(), Chart().Reference()}),
      ElementsAre(1, 1, -10, 80, 255, 65280, 1e-6));
  EXPECT_EQ(Chart().TextYAxis(), "дБ( мкВ)");
  EXPECT_THAT(Readouts(), ElementsAre("f 20.000000 Гц", "100%d 3 дБ(1.0 мкВ)"));
  EXPECT_THAT((std::array{Figure(7, 0), Figure(8, 0)}), ElementsAre(20, 40));

  Open(Table("cross.dtu", "f\tS12\nГц\tдБ(0.001мВ,0.001g)\n0 1\n10 2\n20 3\n"));
  EXPECT_EQ(Chart().TextYAxis(), "дБ(0.001мВ,0.001g)") << "with two references";

  Open(Table("uneven.dtu", "x\ta\tb\n\tград\tград\n0 1 2\n1 3 4\n3 5 6\n"));
  EXPECT_EQ(Chart().TextYAxis(), "град");
  Grid().verticalScrollBar()->setValue(1);
  EXPECT_THAT(Readouts(), ElementsAre("x 1.000000 ", "a 3 град", "b 4 град"));
  Command("copy").trigger();
  EXPECT_EQ(QApplication::clipboard()->image().size(), Chart().size());
}

TEST_F(Pages, ACurveThatEndsBeforeXIsAGapFromThere) {
  Open(Table("short.dtu", "x\ta\tb\nс\tВ\tВ\n0\t5\t6\n1\t7\t8\n2\t9\n3\t9\n"));
  Grid().verticalScrollBar()->setValue(2);
  EXPECT_THAT(Readouts(), ElementsAre("x 2.000000 с", "a 9 В", "NaN"));
  EXPECT_GT(Chart().ShownY().from, 4) << "the range is fitted to what there is";
}

TEST_F(Pages, ASavedChartLooksAsItDid) {
  for (const int x_scale : {0, 1}) {
    glchart::CGlchartCtrl chart;
    chart.resize(800, 400);
    chart.SetSize(1000);
    chart.SetXfirst(0);
    chart.SetXend(1000);
    std::vector<float> levels(1000);
    std::iota(levels.begin(), levels.end(), -500);
    chart.Paint(levels);
    chart.SetClrGrf(0xFF00);
    chart.SetTypeXAxis(x_scale);
    chart.SetTypeYData(1);
    chart.ShowX(10, 500);
    chart.ShowY(-20, 100);
    const QString path = test::ScratchPath(QString("saved%1.dtu").arg(x_scale));
    ASSERT_EQ(chart.SaveGLDataToFile(path), 0);
    Open(path);
    const formats::DtuGraphHeader expected = chart.DtuHeader();
    const formats::DtuGraphHeader shown = Chart().DtuHeader();
    EXPECT_THAT((std::array{shown.type_y_data, shown.type_x_axis, shown.type_y_axis}), ElementsAre(1, x_scale, 2));
    EXPECT_NEAR(Chart().ShownX().from, 10, 1) << "a step";
    EXPECT_NEAR(Chart().ShownX().to, 500, 1) << "a step";
    EXPECT_NEAR(shown.window.y_start, expected.window.y_start, 1e-4);
    EXPECT_NEAR(shown.window.y_span, expected.window.y_span, 1e-4);
    EXPECT_EQ(shown.curves.at(0).color, 0xFF00);
  }
}

TEST_F(Pages, ASavedWindowOfLevelsIsShownWhereTheFileNamesItsZero) {
  const auto shown = [&](const char* keys, const char* unit) {
    QByteArray rows;
    for (int row = 0; row < 100; ++row) rows += QByteArray::number(row) + (row % 2 ? "\t0.01\n" : "\t0.02\n");
    Open(Table("levels.dtu", QByteArray(keys) + "\nf\ta\nГц\t" + unit + '\n' + rows));
    return Chart().ShownY();
  };
  // In millivolts over 1 mcV; nothing in the file tells that.
  const auto fitted = shown("#TydeYData 0 #TypeXAxis 0 #TypeYAxis 2 #MathLY 70 #MathDY 20", "мВ");
  EXPECT_LT(fitted.from, 0.01);
  EXPECT_GT(fitted.to, 0.02);
  const auto small = shown("#TydeYData 0 #TypeXAxis 0 #TypeYAxis 0 #MathLY 0.01 #MathDY 0.0003", "мВ");
  EXPECT_NEAR(small.from, 0.01, 1e-6);
  EXPECT_NEAR(small.to, 0.0103, 1e-6);
}

TEST_F(Pages, TheMainFrequencyFollowsTheUnitOfTime) {
  QByteArray rows;
  for (int row = 0; row < 1000; ++row) rows += QByteArray::number(row / 2.0) + (row / 10 % 2 ? "\t1\n" : "\t-1\n");
  Open(Table("square.dtu", "t\ta\nмс\tg\n" + rows));
  EXPECT_NEAR(Figure(5, 1), 99, 0.2);
  for (const auto& [unit, frequency_hz] : {std::pair("сек", 0.099),
                                           {"c", 0.099},  // The Latin letter.
                                           {"мкс", 99'000},
                                           {"ч", 0.099 / 3600},
                                           {"Гц", 0.0495}}) {
    View().Document()->EditTexts([&](ResultData& data) { data.ObtainColumn(kXColumn).unit = unit; });
    EXPECT_NEAR(Figure(5, 1), frequency_hz, frequency_hz / 100) << unit;
  }
}

TEST_F(Pages, EditsReachEveryWindowOfTheDocument) {
  CRecbrowseView& first = Open(Table("edit.dtu", "note\nx\ty\nс\tВ\n0 0.12345678\n1 2\n2 3\n"));
  Command("new_window").trigger();
  EXPECT_EQ(first.windowTitle() + ' ' + View().windowTitle(), "edit.dtu:1 edit.dtu:2");
  TypeInto(Grid(), {0, 1}, {});
  for (const char* refused : {"1.5e", "1e300"}) TypeInto(Grid(), {1, 1}, refused);
  TypeInto(Grid(), {-3, 1}, "heading");
  EXPECT_FALSE(View().Document()->IsModified());
  TypeInto(Grid(), {2, 1}, "-2.5", Qt::Key_Escape);
  TypeInto(Grid(), {1, 3}, "4");
  TypeInto(Grid(), {-1, 1}, "мВ");
  TypeInto(Control<CellGrid>(View(), "info"), {2, 0}, "third");
  EXPECT_THAT(Values(1), ElementsAre(0.12345678f, 2, -2.5));
  EXPECT_THAT(Values(3), ElementsAre(0, 4));
  EXPECT_THAT(first.Description(), ElementsAre("note", "", "third"));
  EXPECT_EQ(Control<CellGrid>(first, "table").Text({-1, 1}), "мВ");
  EXPECT_EQ(Control<glchart::CGlchartCtrl>(first, "chart").Number(), 2);

  ClickCell(Grid(), {0, 3});
  ChooseAt(Grid(), {-3, 1}, "Удалить столбец");
  EXPECT_EQ(Grid().Text({1, 1}) + '|' + Grid().Text({1, 3}), "|4.000000");
  EXPECT_EQ(Control<glchart::CGlchartCtrl>(first, "chart").Number(), 1);

  QMenu* const windows = frame_->menuBar()->actions().at(3)->menu();
  emit windows->aboutToShow();
  windows->actions().end()[-2]->trigger();
  EXPECT_EQ(&View(), &first);
}

TEST_F(Pages, ACellTakesAWholeNumberOrNothingOfIt) {
  Open(Table("typed.dtu", "0 4\n1 9\n"));
  test::ExpectTypedNumbers(-1e6, 1e6, [&](const QString& text) {
    QTest::mouseDClick(Grid().viewport(), Qt::LeftButton, {}, Grid().CellRect({0, 1}).center());
    test::Type(Control<QLineEdit>(Grid(), "cell_editor"), text);
    return Values(1).front();
  });
}

TEST_F(Pages, TheFormulaIsColouredBuiltFromItsMenusAndKeptWithItsColumn) {
  Open(Table("formula.dtu", "0 4\n1 9\n"));
  auto& formula = Control<FormulaEdit>(View(), "formula");
  ClickCell(Grid(), {0, 2});
  EXPECT_EQ(test::TextOf(Control(View(), "formula_target")), "<Y2>");
  for (const char* entry : {"Sqrt()", "<Y1>", "+", "<#>"}) {
    ChooseEntry(*formula.viewport(), {5, 5}, entry);
    if (formula.Formula() == "Sqrt()") QTest::keyClick(&formula, Qt::Key_Left);
    if (formula.Formula() == "Sqrt(<Y1>)") QTest::keyClick(&formula, Qt::Key_End);
  }
  QTest::keyClick(&formula, Qt::Key_Escape);
  EXPECT_THAT(Values(2), ElementsAre(3, 5));
  ClickCell(Grid(), {0, 1});
  EXPECT_EQ(formula.Formula(), "");
  ClickCell(Grid(), {1, 2});
  EXPECT_EQ(formula.Formula(), "Sqrt(<Y1>)+<#>");

  formula.setPlainText("sqrt(<y2>+3)foo");
  QStringList colours;
  for (const auto& range : formula.document()->firstBlock().layout()->formats()) {
    colours << range.format.foreground().color().name();
  }
  EXPECT_THAT(colours, ElementsAre("#009632", "#ff6400", "#0000ff", "#00c896", "#6400b4", "#ff6400", "#ff2828"));
}

TEST_F(Pages, ALookAtTheGraphLeavesTheFormulaToItsColumn) {
  Open(Table("looked.dtu", "0 4\n1 9\n2 16\n"));
  ClickCell(Grid(), {1, 2});
  Chart();
  Grid();
  test::Type(Control(View(), "formula"), "<Y1>+1");
  EXPECT_THAT(Values(0), ElementsAre(0, 1, 2));
  EXPECT_THAT(Values(2), ElementsAre(5, 10, 17));

  Chart();
  ChooseEntry(*Grid().viewport(), {5, 5}, "Удалить столбец", QContextMenuEvent::Keyboard);
  EXPECT_THAT(Values(0), ElementsAre(0, 1, 2)) << "nor do the keys go over to X";
  EXPECT_FALSE(Data().FindColumn(2));
}

TEST_F(Pages, CellsAreCopiedWithACommaAndPastedBelowTheirHeadings) {
  Open(Table("copy.dtu", "0 1.5\n1 1e-7\n48.4 3\n64\n"));
  EXPECT_EQ(Grid().Text({2, 0}), "48.400000") << "as in the file, not as a float";
  ClickCell(Grid(), {1, 0});
  ClickCell(Grid(), {3, 1}, Qt::ShiftModifier);
  ChooseAt(Grid(), {2, 1}, "Копировать");
  const QMimeData& copied = *QApplication::clipboard()->mimeData();
  EXPECT_EQ(copied.text(), "1,000000\t0,0000001\r\n48,400000\t3,000000\r\n64,000000\t");
  EXPECT_THAT(platform::VectorFromBytes<std::int32_t>(copied.data("MY_INFO_STRUCT")), ElementsAre(1, 1, 3));
  EXPECT_THAT(platform::VectorFromBytes<float>(copied.data("FLOAT_DATA_FIRST_COLUMN")), ElementsAre(1, 48.4f, 64));
  ClickCell(Figures(), {0, 0});
  ClickCell(Figures(), {1, 1}, Qt::ShiftModifier);
  ChooseAt(Figures(), {0, 0}, "Копировать");
  EXPECT_EQ(QApplication::clipboard()->text(), "0,000000\t0,0000001\n64,000000\t3,000000");

  Command("new").trigger();
  QApplication::clipboard()->setText("a\t\tb\r\n-0,5\t\t0.1\r\n2\t9\t4\r\n");
  ChooseAt(Grid(), {1, 0}, "Вставить");
  EXPECT_THAT(Values(0), ElementsAre(0, -0.5, 2));
  EXPECT_FALSE(Data().FindColumn(1));
  EXPECT_THAT(Values(2), ElementsAre(0, 0.1f, 4));
  QApplication::clipboard()->setText("1 234,5\n12 мм\n2E-5\n");
  ChooseAt(Grid(), {0, 0}, "Вставить");
  EXPECT_THAT(Values(0), ElementsAre(1234.5, -0.5, 2e-5f)) << "what is no number changes nothing";
  QApplication::clipboard()->setText("Спектр\nx= 0.00\nNaN\n 4 \n\n0,25\tnan\t1\n0,5\t8\t2\n");
  ChooseAt(Grid(), {0, 0}, "Вставить");
  EXPECT_THAT(Values(0), ElementsAre(0.25, 0.5, 2e-5f)) << "a chart's rows, and not the read-outs above them";
  for (const char* heading : {"", "Гц\n"}) {
    QApplication::clipboard()->setText(QString(heading) + "3\n4\n7\n\n5\t6\n");
    ChooseAt(Grid(), {0, 0}, "Вставить");
    EXPECT_THAT(Values(0), ElementsAre(3, 4, 7, 0, 5)) << "a list above a table";
  }

  Open(Table("dated.dtu", "2011/03/05  14:07:09\t1\n"));
  QApplication::clipboard()->setText("0 o'clock\t7");
  ChooseAt(Grid(), {0, 0}, "Вставить");
  EXPECT_EQ(Grid().Text({0, 0}), "2011/03/05  14:07:09:000") << "a text that is no date changes none";
  QApplication::clipboard()->setText("2011/03/06  00:00:01\t2");
  ChooseAt(Grid(), {1, 0}, "Вставить");
  EXPECT_EQ(Grid().Text({1, 0}) + ' ' + Grid().Text({1, 1}), "2011/03/06  00:00:01:000 2.000000");
}

TEST_F(Pages, ALongCopyCanBeCancelled) {
  Open(Pair("long", "FRQ 100000\nFORMAT f2", "np.arange(10000000, dtype='<f4')"));
  QApplication::clipboard()->setText("before");
  const auto copy = [&] { ChooseAt(Grid(), {-3, 1}, "Копировать"); };
  ASSERT_TRUE(test::InModalDialog(copy, [](QWidget& dialog) { test::Click(Control(dialog, "cancel")); }));
  EXPECT_EQ(QApplication::clipboard()->text(), "before");
}

TEST_F(Pages, ADragBeyondTheRowsScrollsAndSelectsOn) {
  Open(Pair("rows", "FRQ 100", "np.arange(1000, dtype='<i2')"));
  QWidget& cells = *Grid().viewport();
  const QPoint start = Grid().CellRect({2, 1}).center();
  QTest::mousePress(&cells, Qt::LeftButton, {}, start);
  test::MoveMouse(cells, QPoint(start.x(), cells.height() + 100), Qt::LeftButton);
  EXPECT_TRUE(test::WaitFor([&] { return Grid().Selection().last.row > 60; }));
  QTest::mouseRelease(&cells, Qt::LeftButton);
  EXPECT_EQ(Grid().Selection().first, (Cell{2, 1}));
  EXPECT_EQ(Grid().verticalScrollBar()->value() % 10, 0);
}

TEST_F(Pages, AnInterpolatedPasteAgreesWithNumpyByNumbersAndByDates) {
  const std::vector<double> expected = test::PythonNumbers(R"(
import sys, numpy as np
source = np.arange(10, 110, 2); target = np.arange(0, 120, 5); values = np.round(np.sin(source / 9) - 0.9, 4)
for kind, text in (('numbers', str), ('dates', lambda s: '2011/03/05  14:%02d:%02d' % divmod(s, 60))):
    open(sys.argv[1] + kind + '_from.dtu', 'w').writelines('%s\t%f\n' % (text(x), y) for x, y in zip(source, values))
    open(sys.argv[1] + kind + '_to.dtu', 'w').writelines('%s\t7\n' % text(x) for x in target)
print(*np.interp(target, source, values, np.nan, np.nan)))",
                                                           {test::ScratchPath("")});
  for (const QString kind : {"numbers", "dates"}) {
    // Alone, and together with the X column, which lands on a column that must stay.
    for (const int first_column : {1, 0}) {
      SCOPED_TRACE(kind.toStdString() + std::to_string(first_column));
      Open(test::ScratchPath(kind + "_from.dtu"));
      ClickCell(Grid(), {-3, first_column});
      ClickCell(Grid(), {-3, 1}, Qt::ShiftModifier);
      ChooseAt(Grid(), {-3, 1}, "Копировать");
      Open(test::ScratchPath(kind + "_to.dtu"));
      ChooseAt(Grid(), {0, first_column == 0 ? 1 : 3}, "Линейной");
      EXPECT_THAT(Values(first_column == 0 ? 2 : 3),
                  testing::Pointwise(testing::NanSensitiveDoubleNear(1e-6), expected));
      EXPECT_THAT(Values(1), testing::AllOf(testing::SizeIs(24), testing::Each(7)));
    }
  }
}

TEST_F(Pages, DatesWithAndWithoutMillisecondsMeetInAnInterpolatedPaste) {
  Open(Table("marked.dtu", "2011/03/05  14:07:09#0\t10\n2011/03/05  14:07:11#0\t30\n"));
  ClickCell(Grid(), {-3, 1});
  ChooseAt(Grid(), {-3, 1}, "Копировать");
  Open(Table("plain.dtu", "2011/03/05  14:07:09\t0\n2011/03/05  14:07:10\t0\n2011/03/05  14:07:11\t0\n"));
  ChooseAt(Grid(), {0, 2}, "Линейной");
  EXPECT_THAT(Values(2), testing::Pointwise(testing::FloatNear(1e-3f), {10.f, 20.f, 30.f}));
}

TEST_F(Pages, AnInterpolatedPasteHasNoValueWhereTheCopiedCurveHasNone) {
  Open(Table("ended.dtu", "0\t5\n1\t7\n2\n3\n"));
  ClickCell(Grid(), {-3, 0});
  ClickCell(Grid(), {-3, 1}, Qt::ShiftModifier);
  ChooseAt(Grid(), {-3, 1}, "Копировать");
  Open(Table("finer.dtu", "0.5\n1\n1.5\n2\n"));
  ChooseAt(Grid(), {0, 1}, "Линейной");
  EXPECT_THAT(Values(2), testing::Pointwise(testing::NanSensitiveFloatEq(), {6.f, 7.f, NAN, NAN}));
}

TEST_F(Pages, InfiniteResultsAreDrawnAndSurviveSaving) {
  const QString path = Table("infinite.dtu", "x\ty\nс\tВ\n0 0\n1 2\n10 4\n100 8\n");
  Open(path);
  ApplyFormula(1, "1/<Y1>");
  ApplyFormula(0, "lg(<X>)");
  View().Picture();
  EXPECT_LE(Chart().Mathdy(), 1) << "the finite values fill the chart";
  Command("save").trigger();
  Command("close").trigger();
  Open(path);
  EXPECT_THAT(Values(0), ElementsAre(-HUGE_VALF, 0, 1, 2));
  EXPECT_THAT(Values(1), ElementsAre(HUGE_VALF, 0.5, 0.25, 0.125));
  EXPECT_EQ(Grid().Text({-2, 1}) + Grid().Text({-1, 1}), "yВ");
}

/// 512 columns by 100 rows of 0.1 s, after the ring has wrapped: a cell is its column + 1000 x its row.
QString SaveCountingSpectrogram(activex::SpectrogramView&& control, const QString& name, double first_hz = 0) {
  control.SetColumns(512);
  control.SetRows(100);
  control.SetRowStep(0.1);
  control.SetXFirst(first_hz);
  control.SetXLast(first_hz + 1277.5);
  control.SetReadoutFormat("Частота %7.2f Гц    Время %7.2f с    Уровень %7.2f мВ");
  std::vector<float> cells(512);
  for (int row = -30; row < 100; ++row) {
    std::iota(cells.begin(), cells.end(), 1000 * row);
    control.AppendRow(cells);
  }
  EXPECT_TRUE(control.Save(test::ScratchPath(name)));
  return test::ScratchPath(name);
}

TEST_F(Pages, ASpectrogramOfEitherControlIsTabulatedSlicedAndAveraged) {
  for (const QString& path : {SaveCountingSpectrogram(activex::CHeatplotCtrl(), "flat.gru"),
                              SaveCountingSpectrogram(activex::CGramma(), "relief.GRN")}) {
    CRecbrowseView& view = Open(path);
    EXPECT_EQ(Grid().Text({-1, 40}) + Grid().Text({1, -1}) + Grid().Text({1, 40}), "100.00 Гц9.80 с.98040.000000");
    auto& plot = Control<activex::CHeatplotCtrl>(view, "spectrogram");
    for (int column = 0; column < 40; ++column) QTest::keyClick(&plot, Qt::Key_Right);
    QTest::keyClick(&plot, Qt::Key_Down);

    EXPECT_EQ(OpenSlice(view, "slice_x"), "Срез на частоте 100.00 Гц");
    EXPECT_EQ(Grid().Text({-2, 0}) + Grid().Text({-1, 1}) + Grid().Text({99, 0}), "ВремямВ9.900000");
    EXPECT_THAT(std::span(Data().FindColumn(1)->values.Stored()).first(3), ElementsAre(40, 1040, 2040));
    EXPECT_EQ(OpenSlice(view, "slice_y"), "Срез по времени 9.80 с");
    EXPECT_EQ(Values(1).at(511), 98'511);
    EXPECT_EQ(OpenSlice(view, "average_y"), "Усреднение по времени от 0.00 с до 9.90 с");
    std::vector<float> means(512);
    std::iota(means.begin(), means.end(), 49'500);
    EXPECT_EQ(Values(1), means);
  }
}

TEST_F(Pages, AveragesTakeTheColumnsInViewAndSlicesTheBandCentres) {
  CRecbrowseView& shifted = Open(SaveCountingSpectrogram(activex::CHeatplotCtrl(), "shifted.gru", 500));
  auto& plot = Control<activex::CHeatplotCtrl>(shifted, "spectrogram");
  plot.SetXStart(600);
  plot.SetXSpan(50);
  Command("copy").trigger();
  EXPECT_EQ(QApplication::clipboard()->image().copy(plot.rect()).convertToFormat(QImage::Format_RGB32),
            plot.grab().toImage().convertToFormat(QImage::Format_RGB32));
  test::ChooseFile([&] { Command("save_as").trigger(); }, test::ScratchPath("copy.dtu"));
  EXPECT_EQ(formats::ReadSpectrogram(test::ScratchPath("copy.dtu.gru")), *shifted.Document()->Spectrogram());
  EXPECT_EQ(OpenSlice(shifted, "average_x"), "Усреднение от 600.00 Гц до 650.00 Гц");
  EXPECT_EQ(Values(1).at(2), 2050);

  const QString octaves = test::ScratchPath("octaves.gru");
  ASSERT_TRUE(formats::WriteSpectrogram(octaves, {.comments = {},
                                                  .axes = {},
                                                  .readout_format = {},
                                                  .x_last = 2,
                                                  .x_table = {31.5, 63, 125},
                                                  .columns = 3,
                                                  .cells = {1e-7f, 2, 3}}));
  CRecbrowseView& bands = Open(octaves);
  OpenSlice(bands, "slice_y");
  EXPECT_THAT(Values(0), ElementsAre(31.5, 63, 125));
  EXPECT_THAT(Values(1), ElementsAre(1e-7f, 2, 3));
  test::ChooseFile([&] { Control<QPushButton>(bands, "slice_x").click(); }, "/proc/self/slice.dtu");
  EXPECT_EQ(TakeMessage(), "Не удалось открыть файл /proc/self/slice.dtu");
}

TEST_F(Pages, LevelsInDecibelsAreAveragedAsPowers) {
  // 100 dB in every tenth row of the first column, and 60 dB everywhere else.
  std::vector<float> cells(2 * 20, 60);
  cells[0] = cells[20] = 100;
  const QString path = test::ScratchPath("decibels.gru");
  ASSERT_TRUE(formats::WriteSpectrogram(path, {.comments = {},
                                               .axes = {{}, {}, {"Уровень", "дБ(0.001мВ)"}},
                                               .readout_format = {},
                                               .x_last = 1,
                                               .x_table = {},
                                               .columns = 2,
                                               .cells = cells}));
  CRecbrowseView& view = Open(path);
  OpenSlice(view, "average_y");
  EXPECT_THAT(Values(1), testing::Pointwise(testing::FloatNear(0.001f), {90.004f, 60.f}));
  OpenSlice(view, "average_x");
  EXPECT_NEAR(Values(1).at(0), 96.990, 0.001);
  EXPECT_NEAR(Values(1).at(1), 60, 0.001);
}

TEST_F(Pages, AveragesLeaveOutTheTimeThatWasNotMeasured) {
  const QString paused = test::ScratchPath("paused.gru");
  ASSERT_TRUE(formats::WriteSpectrogram(paused, {.comments = {},
                                                 .axes = {},
                                                 .readout_format = {},
                                                 .x_last = 1,
                                                 .x_table = {},
                                                 .columns = 2,
                                                 .cells = {1, 2, NAN, NAN, 3, 6}}));
  OpenSlice(Open(paused), "average_y");
  EXPECT_THAT(Values(1), ElementsAre(2, 4));
}

}  // namespace
}  // namespace qelora::recbrowse
