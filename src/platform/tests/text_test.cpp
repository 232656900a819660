#include "platform/text.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/key_value_file.h"
#include "platform/numbers.h"
#include "platform/ole_date.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::platform {
namespace {

TEST(Text, CodePagesAgreeWithPython) {
  const QString text = "Ёлка №5, 20 °C";
  const QString script = "import sys; print(sys.argv[1].encode(sys.argv[2]).hex(), end='')";
  EXPECT_EQ(ToAnsi(text).toHex(), test::RunPython(script, {text, "cp1251"}).toLatin1());
  EXPECT_EQ(ToOem(text).toHex(), test::RunPython(script, {text, "cp866"}).toLatin1());
  EXPECT_EQ(FromAnsi(ToAnsi(text)), text);
  EXPECT_EQ(FromOem(ToOem(text)), text);
  EXPECT_EQ(ToAnsi(u"м/с² 🙂"), "\xEC/\xF1? ?");
}

TEST(Text, FieldsAreBoundedAndTerminated) {
  char narrow[4] = {'a', 'b', 'c', 'd'};
  EXPECT_EQ(ReadField(narrow), "abcd");
  EXPECT_FALSE(WritePathField(narrow, "/яя"));
  EXPECT_EQ(narrow[0], 'a');
  EXPECT_FALSE(WriteField(narrow, u"Вольт"));
  EXPECT_EQ(ReadField(narrow), "Вол");

  char16_t wide[4] = {1, 1, 1, 1};
  EXPECT_TRUE(WriteField(wide, u"Гц"));
  EXPECT_THAT(wide, testing::ElementsAre(u'Г', u'ц', 0, 0));
}

TEST(TextFile, HasCrLfAndMarkAndIsReadEitherWay) {
  const QString path = test::ScratchPath("file");
  ASSERT_TRUE(WriteTextFile(path, "Гц\n\n1\r\n", TextEncoding::kUtf8));
  EXPECT_EQ(test::ReadFile(path), "\xEF\xBB\xBFГц\r\n\r\n1\r\n");
  EXPECT_EQ(ReadTextLines(path), QStringList({"Гц", "", "1"}));
  EXPECT_EQ(ReadTextLines(test::WriteFile(path, "\xC3\xF6\n1")), QStringList({"Гц", "1"}));
  EXPECT_FALSE(WriteTextFile(path + "/below", "", TextEncoding::kAnsi));
  EXPECT_FALSE(ReadTextLines("/dev/zero"));
}

TEST(Numbers, FormatterHonoursOnlyFloatingConversions) {
  const struct {
    QString format;
    double value;
    QString text;
  } cases[] = {
      {"%.2f %n%s", 1.005e1, "10.05 %n%s"}, {"%s %d %.1lf%%", 5, "%s %d 5.0%"},
      {"%f %f %", 1, "1.000000 %f %"},      {"%e", 0, "0.000000e+000"},
      {"%11.2E", -1234.5, " -1.23E+003"},   {"%g", 1e-300, "1e-300"},
      {"%g", 1250000, "1.25e+006"},         {"%-6g|", 0.5, "0.5   |"},
      {"%+07.1f", 2.25, "+0002.3"},         {"%.f", 7, "7"},
      {"%9999999f", 1, "%9999999f"},        {"%*f", 1, "%*f"},
  };
  for (const auto& [format, value, text] : cases) EXPECT_EQ(FormatNumber(format, value), text);
}

TEST(Numbers, AreReadWholeOrFromTheFront) {
  const std::pair<QString, double> typed[] = {
      {" +0,5 ", 0.5}, {"2e-5", 2e-5},  {"1,5E+3", 1500}, {"1 234,5", 1234.5}, {"-12\u00A0345\u202F678", -12345678},
      {".5", 0.5},     {"1 000e3", 1e6}};
  for (const auto& [text, number] : typed) EXPECT_EQ(ParseNumber(text), number) << text.toStdString();
  for (const QString text :
       {"", "-", "1x", "nan", "1e", "1e999", "+-1", "1 2", "1234 567", "1 2345", "0,5 000", "1,234.5"}) {
    EXPECT_FALSE(ParseNumber(text)) << text.toStdString();
  }
  EXPECT_EQ(LeadingNumber(u"\t2.5e+003 Гц"), 2500);
  EXPECT_EQ(LeadingInteger(u"-12.7"), -12);
  EXPECT_THAT(LeadingNumbers(u"2.5\t-.1 x 3"), testing::ElementsAre(2.5, -0.1));
}

TEST(Numbers, AreReadWithoutTheirOwnUnitOnly) {
  EXPECT_EQ(WithoutUnit(u" 5,5% ", "%7.1f%%"), "5,5");
  EXPECT_EQ(WithoutUnit(u"1.00 м/с", "%.2f м/с"), "1.00");
  EXPECT_EQ(WithoutUnit(u"1.00 g", "%.2f м/с"), "1.00 g");
}

TEST(OleDate, CountsDaysOnTheWallClock) {
  const std::pair<double, QDateTime> cases[] = {{36526.75, {{2000, 1, 1}, {18, 0}}}, {-1.25, {{1899, 12, 29}, {6, 0}}}};
  for (const auto& [date, time] : cases) {
    EXPECT_EQ(ToOleDate(time), date);
    EXPECT_EQ(FromOleDate(date), time);
  }
  EXPECT_FALSE(FromOleDate(std::nan("")).isValid());
}

TEST(KeyValueFile, FindsWholeKeysWithoutRegardToCase) {
  const KeyValueFile file({"FRQ \t 25000 ", "", "13 9", "3  2.5 0.1", "frq 1", "EMPTY"});
  EXPECT_EQ(file.Value("frq"), "25000");
  EXPECT_EQ(file.Value("3"), "2.5 0.1");
  EXPECT_EQ(file.Value("Empty"), "");
  EXPECT_FALSE(file.Value("1"));
}

TEST(DecimalText, RoundsAsPrintfDoesAlsoHalfAMillionth) {
  for (const double value : {0.1, 0.5, 1 / 128.0, 3 / 128.0, -5 / 128.0, 99.9999995, -1234.5677490234375, 8'388'607.5,
                             999'999'995'904.0, 1e30, 0.0, 1.9999996423721313}) {
    const int decimals = value != 0 && std::abs(value) < 0.1 ? 7 : 6;
    EXPECT_EQ(DecimalText(value), QString::asprintf("%.*f", decimals, value));
  }
}

}  // namespace
}  // namespace qelora::platform
