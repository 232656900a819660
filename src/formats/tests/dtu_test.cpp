#include <gmock/gmock.h>

#include <QBuffer>
#include <QStringEncoder>
#include <array>

#include "formats/dtu_reader.h"
#include "formats/dtu_writer.h"
#include "platform/text.h"
#include "support/home.h"

namespace qelora::formats {
namespace {

TEST(DtuWriter, TheFileHoldsTheLinesInTheOrderOfTheCalls) {
  DtuWriter writer;
  writer.AddLine("Спектр 1.5");
  writer.AddHeader(DtuGraphHeader{1, 2, 0, {0, 123.456, -1, 0.5}, 255, {{3, 65280, 2}}});
  writer.AddLine("0,5\t1e-008");
  const QString path = test::ScratchPath("result.dtu");
  ASSERT_TRUE(writer.Save(path));
  EXPECT_EQ(test::ReadFile(path),
            "\xEF\xBB\xBF"
            "Спектр 1.5\r\n"
            "#TydeYData 1 #TypeXAxis 2 #TypeYAxis 0 #MathLX 0.000000e+000 #MathDX 1.234560e+002 "
            "#MathLY -1.000000e+000 #MathDY 5.000000e-001 #ClrFon 255 \r\n"
            "#ind 3 #ClrGrf 65280 #LineWidth 2 \r\n"
            "0,5\t1e-008\r\n");
  EXPECT_FALSE(writer.Save(path + "/below_a_file.dtu"));
}

TEST(DtuWriter, OnlyWhatIsRoundedToZeroLosesItsSign) {
  const struct {
    double value;
    QString format;
    QString text;
  } cases[] = {{-6e-7, "%.0f", "0"},    {-0.04, "%.1f", "0.0"},   {-0.0, "%e", "0.000000e+000"},
               {-0.06, "%.1f", "-0.1"}, {-1e-8, "%g", "-1e-008"}, {-10, "%.0f", "-10"}};
  for (const auto& [value, format, text] : cases) EXPECT_EQ(DtuWriter::Cell(value, format), text);
}

TEST(DtuWriter, ReportKeysHaveNoTrailingBlanks) {
  DtuWriter writer;
  writer.AddHeader(DtuReportHeader{.narrowspec = 1, .window = DtuWindow{1, 2, 3, 4}, .curves = {{0, 255, 1}}});
  EXPECT_EQ(writer.Text(),
            "#Osc 0 #Narrowspec 1 #TypeXAxis 0 #TypeYAxis 0 #TypeLine 1 #ClrFon 16777215\n"
            "#MathLX 1.000000e+000 #MathDX 2.000000e+000 #MathLY 3.000000e+000 #MathDY 4.000000e+000\n"
            "#ind 0 #ClrGrf 255 #LineWidth 1\n");
}

using testing::ElementsAre;
using testing::IsEmpty;
using Columns = std::vector<std::vector<float>>;

DtuTable ParseDtu(const QByteArray& text) {
  return ParseTable(text, TableVariant::kDtu);
}

Columns ValuesOf(const DtuTable& table) {
  Columns columns;
  for (const DtuColumn& column : table.columns) columns.push_back(column.values);
  return columns;
}

TEST(DtuReader, RowsAreReadAsTheyWereMeant) {
  constexpr float kNone = -1;  // Stands for NaN, which equals nothing.
  const std::pair<QByteArray, Columns> cases[] = {
      {"1 2\n  3   4", {{1, 3}, {2, 4}}},
      {"1e-05\t2,5e+001\r\n", {{1e-5f}, {25}}},
      {"x\ty\n-inf\t1\n2\tInfo\n", {{-HUGE_VALF, 2}, {1, kNone}}},
      {"x\ty\n NaN\t1\n+2\t+3\n", {{kNone, 2}, {1, 3}}},
      {"+5 В\ty\n+1.5E-03\t1\n", {{1.5e-3f}, {1}}},
      {"x y\n nan +1e+00\n+2 +3\n", {{kNone, 2}, {1, 3}}},
      {"x y\n1 +1.5\n", {{1}, {1.5}}},
      {"+24 +48\nV V\n1 2\n", {{1}, {2}}},
      {"+7 495 123 45 67\n1 2\n", {{1}, {2}}},
      {"x\ty\n-1.#INF00\t1.#INF\n1.#QNAN0\t-1.#IND\n", {{-HUGE_VALF, kNone}, {HUGE_VALF, kNone}}},
      {"x\ty\n1e300\t1\n+1e300\t2\n", {{HUGE_VALF, HUGE_VALF}, {1, 2}}},
      {"x\ty\n1.7976931348623157e+308\t1\n", {{HUGE_VALF}, {1}}},
      {"x\ty\n1e-400\t1\n", {{0}, {1}}},
      {"x\ty\n+1e-400\t1\n", {{0}, {1}}},
      {"7\n8\n\n", {{7, 8}}},
      {"1 \t 2\t\r\r\n3\t x\t\r\r\n", {{1, 3}, {2, kNone}}},
      {"1\t2\t3\n\t\t6\n", {{1}, {2}, {3, 6}}},
      {"1\t2\n3\n5\t6\n", {{1, 3, 5}, {2, kNone, 6}}},
      {"1" + QByteArray(3000, ' ') + "2\n", {{1}, {2}}},
      {"12:30\t0,5\t\t 2\n", {{0.5}, {}, {2}}},
  };
  for (const auto& [text, columns] : cases) {
    Columns read = ValuesOf(ParseDtu(text));
    for (std::vector<float>& values : read)
      std::ranges::replace_if(
          values, [](float v) { return std::isnan(v); }, kNone);
    EXPECT_EQ(read, columns) << text.left(30).toStdString();
  }
  EXPECT_THAT(ParseDtu("0\t-3,40282e+038\tnan\t1e99").columns,
              ElementsAre(testing::_, testing::Field(&DtuColumn::values, ElementsAre(testing::IsNan())),
                          testing::Field(&DtuColumn::values, ElementsAre(testing::IsNan())),
                          testing::Field(&DtuColumn::values, ElementsAre(HUGE_VALF))));
}

TEST(DtuReader, TheHeaderGivesLinesKeysNamesAndUnits) {
  DtuWriter writer;
  writer.AddLine(" Опыт #7 \n\n 1.2.2020 0:00 + ");
  writer.AddHeader(DtuGraphHeader{1, 1, 2, {10, 1000, -20, 0.5}, 0xEFEFEF, {{0, 0xFF, 2}, {3, 0xFF00, 1}}});
  writer.AddLine("#osc 1 #Narrowspec x #TypeLime 1\n\tA\tB\n\t\tдБ");
  writer.AddLine("0\t0,25\t2");
  const DtuTable table = ParseDtu(writer.Text().toUtf8());
  EXPECT_THAT(table.info_lines, ElementsAre(" Опыт #7 ", "", " 1.2.2020 0:00 + "));
  ASSERT_EQ(ValuesOf(table), (Columns{{0}, {0.25}, {2}}));
  EXPECT_EQ(table.columns[0].name + table.columns[1].name + '|' + table.columns[1].unit + table.columns[2].unit,
            "A|дБ");
  const DtuGraphSettings& graph = table.graph;
  EXPECT_THAT((std::array{graph.type_y_data, graph.type_x_axis, graph.type_y_axis, graph.osc, graph.narrowspec,
                          graph.type_line}),
              ElementsAre(1, 1, 2, 1, 1, 0));
  EXPECT_THAT(graph.window, testing::FieldsAre(10, 1000, -20, 0.5));
  EXPECT_EQ(graph.background, 0xEFEFEF);
  EXPECT_EQ(graph.curves.at(0).line_width, 2);
  EXPECT_EQ(graph.curves.at(1).color, 0xFF00);
}

TEST(DtuReader, AChannelsNameOrACommentOfDigitsIsNoRow) {
  const QString text = "Спектр\n12\n3.5\nДата:   28-12-2026\nF\t12\nГц\tg\n1\t2\n";
  for (const QByteArray& bytes : {text.toUtf8(), platform::ToAnsi(text)}) {
    const DtuTable table = ParseDtu(bytes);
    EXPECT_THAT(table.info_lines, ElementsAre("Спектр", "12", "3.5", "Дата:   28-12-2026"));
    EXPECT_EQ(ValuesOf(table), (Columns{{1}, {2}}));
  }
  for (const char* names : {"1\t2", "12-05-2024\tВход", "#1\t#2", "#1", "# 3", "#A"}) {
    const DtuTable table = ParseDtu(QByteArray("Корреляция\n") + names + "\n\nДата:   28-12-2026\nF\tA\nмс\tg\n3\t4\n");
    EXPECT_THAT(table.info_lines, ElementsAre("Корреляция", names, "", "Дата:   28-12-2026"));
    EXPECT_EQ(ValuesOf(table), (Columns{{3}, {4}}));
  }
  for (const char* rows : {"1\t2\n3\t4\n", "Спектр\n1\t2\n3\t4\n", "F\tA\n1\t2\n", "A\n1\t2\nB\n3\t4\n"}) {
    EXPECT_FALSE(ParseDtu(QByteArray(rows) + "Дата:   28-12-2026\n").columns.empty()) << rows;
  }
}

TEST(DtuReader, ListsKeepTheirCaptionsAndTheirValuesStayUnderThem) {
  const DtuTable table = ParseDtu(
      "Время:  20:35:53\nF\tQ ± dQ\tA\t\n500.00\t49.5 ± 0.06%\t  2.25 g\t\n"
      "______\n\nF\tQ ± dQ\tA\t\n-1\t50.5 ± 0.11%\t  4.25 g\t\n");
  ASSERT_EQ(ValuesOf(table), (Columns{{500, -1}, {49.5, 50.5}, {2.25, 4.25}}));
  EXPECT_THAT(table.info_lines, ElementsAre("Время:  20:35:53"));
  EXPECT_EQ(table.columns[0].name + '|' + table.columns[1].name + '|' + table.columns[1].unit, "F|Q ± dQ|");

  EXPECT_THAT(ParseDtu("a\nb\t1 g\nc\t2 g").info_lines, ElementsAre("a", "b\t1 g", "c\t2 g"));
  EXPECT_THAT(ParseDtu("a\n\n\n").info_lines, ElementsAre("a")) << "as an empty document is saved";
}

TEST(DtuReader, TellsWhenTheRowsHoldMoreThanNumbers) {
  for (const char* whole : {"1\t2,5\t\n3\n\n", "1 nan\n2 -inf\n3 -3.40282e+038\n", "x\ty\t\nс\tВ\t\n1\t2\n",
                            "0:00:00\t1\n0:00:01.5\t2\n"}) {
    EXPECT_TRUE(ParseDtu(whole).is_whole) << whole;
  }
  for (const char* cut : {"1\t2 g\n", "1\t2%\n", "1\tx\n", "1\t2\n___\n3\t4\n", "1\t1e99\n", "1\t2\n3\n5\t6\n",
                          "x\ty\tz\n\n1\t2\n", "12:30\t1\nsoon\t2\n"}) {
    EXPECT_FALSE(ParseDtu(cut).is_whole) << cut;
  }
}

TEST(DtuReader, ALongTableIsReadPieceByPiece) {
  constexpr int kRows = 200'000;
  QByteArray text;
  std::vector<float> expected;
  for (int row = 0; row < kRows; ++row) {
    text += QByteArray::number(row) + ",5\n";
    expected.push_back(static_cast<float>(row) + 0.5f);
  }
  text += QByteArray(text.size(), ' ') + "7,5";
  expected.push_back(7.5f);
  EXPECT_EQ(ValuesOf(ParseDtu(text)), Columns{expected});
}

TEST(DtuReader, WhatIsWrittenMeanwhileIsLeftForTheNextReading) {
  struct Growing : QBuffer {
    using QBuffer::QBuffer;
    qint64 readData(char* data, qint64 size) override {
      const qint64 count = QBuffer::readData(data, size);
      if (count <= 0 && !std::exchange(has_grown, true)) buffer() += "00\n7\t8\n";
      return count;
    }
    bool has_grown = false;
  };
  QByteArray text = "1\t2\n3\t4";
  Growing file(&text);
  file.open(QIODevice::ReadOnly);
  EXPECT_EQ(ValuesOf(ReadTable(file, TableVariant::kDtu)), (Columns{{1, 3}, {2, 4}}));
}

/// Each row below the first is short, and the last is as wide as they are many.
TEST(DtuReader, EmptyCellsTakeMemoryInProportionToTheFile) {
  const QByteArray text = QByteArray("1\n").repeated(20'000) + QByteArray("\t1").repeated(20'000);
  std::size_t cells = 0;
  for (const DtuColumn& column : ParseDtu(text).columns) cells += column.values.size();
  EXPECT_LT(cells, 20 * text.size());
}

TEST(DtuReader, EveryEncodingGivesTheSameTexts) {
  const QString text = "Сигнал\r\r\nТ°\r\r\nВремя\tУровень\r\r\nс\tм/с\r\r\n1\t2\r\r\n";
  const QByteArray wide = QStringEncoder(QStringEncoder::Utf16LE).encode(text);
  const std::pair<QByteArray, TableVariant> cases[] = {
      {text.toUtf8(), TableVariant::kDtu},          {platform::ToAnsi(text), TableVariant::kDtu},
      {"\xFF\xFE" + wide, TableVariant::kDtu},      {"\xEF\xBB\xBF" + text.toUtf8(), TableVariant::kDtn},
      {platform::ToAnsi(text), TableVariant::kDtn}, {wide, TableVariant::kDtn}};
  for (const auto& [bytes, variant] : cases) {
    const DtuTable table = ParseTable(bytes, variant);
    ASSERT_EQ(ValuesOf(table), (Columns{{1}, {2}}));
    EXPECT_EQ(table.columns[0].name + table.columns[1].name + table.columns[1].unit, "ВремяУровеньм/с");
    EXPECT_THAT(table.info_lines, ElementsAre("Сигнал", "Т°"));
  }
}

TEST(DtuReader, DatesAreDaysFromTheEndOf1899) {
  constexpr double kDay = 40607;  // 5 March 2011
  const std::pair<const char*, double> cases[] = {{"2011/03/05  18:00:00", kDay + 0.75},
                                                  {"05.03.2011 6:00", kDay + 0.25},
                                                  {"12:00:00 5/3/11", kDay + 0.5},
                                                  {"2011-03-05", kDay},
                                                  {"0:00:00.5", 0.5 / 86400},
                                                  {"soon", 0},
                                                  {"2011/13/05", -1},
                                                  {"25:00", -1}};
  for (const auto& [text, date] : cases) EXPECT_NEAR(ParseTableDate(text), date, 1e-9) << text;

  const DtuTable table = ParseDtu("Время\tA\nч\tВ\n2011/03/05  18:00:00#750\t1\n");
  EXPECT_THAT(table.dates, ElementsAre(testing::DoubleNear(kDay + 0.75 + 0.25 / 86400, 1e-8)));
  EXPECT_EQ(table.date_name + table.date_unit + table.columns.at(0).name, "ВремячA");
}

TEST(DtuReader, OnlyAWholeDayWithAFullYearIsNoNumber) {
  for (const char* days : {"05.03.2011\t1\n06.03.2011\t2\n", "2011-03-05\t1\n2011-03-06\t2\n", "05.03.2011\t1\n"}) {
    const DtuTable table = ParseDtu(QByteArray("Дата\tA\nд\tВ\n") + days);
    ASSERT_FALSE(table.dates.empty()) << days;
    EXPECT_EQ(table.dates[0], 40607) << days;
    EXPECT_TRUE(table.is_whole) << days;
  }
  for (const char* numbers :
       {"1.1.1\t1\n1.1.2\t2\n", "1-1-2\t1\n1-1-3\t2\n", "6.4.2\t1\n6.5.0\t2\n", "05.03.11\t1\n",
        "2019.1.2\t1\n2019.1.3\t2\n", "12-05-1234\t1\n12-05-1235\t2\n", "05.03.2011\nx\ty\n1\t2\n"}) {
    const DtuTable table = ParseDtu(QByteArray("Точка\tA\n№\tВ\n") + numbers);
    EXPECT_THAT(table.dates, IsEmpty()) << numbers;
    EXPECT_FALSE(table.is_whole) << numbers;
  }
}

}  // namespace
}  // namespace qelora::formats
