#include "formats/dtu_writer.h"

#include <gtest/gtest.h>

#include <array>

#include "support/home.h"

namespace qelora::formats {
namespace {

TEST(DtuWriter, RowsHaveTheChosenSeparatorAndKeysAlwaysAPoint) {
  DtuWriter writer(u',');
  writer.AddLine("Спектр 1.5");
  writer.AddHeader(DtuGraphHeader{1, 2, 0, {0, 123.456, -1, 0.5}, 255, {{3, 65280, 2}}});
  writer.AddRow(writer.Cell(0.5), std::array{1e-8});
  writer.AddRow("12:00:00", std::array{2.25});
  const QString path = test::ScratchPath("result.dtu");
  ASSERT_TRUE(writer.Save(path));
  EXPECT_EQ(test::ReadFile(path),
            "\xEF\xBB\xBF"
            "Спектр 1.5\r\n"
            "#TydeYData 1 #TypeXAxis 2 #TypeYAxis 0 #MathLX 0.000000e+000 #MathDX 1.234560e+002 "
            "#MathLY -1.000000e+000 #MathDY 5.000000e-001 #ClrFon 255 \r\n"
            "#ind 3 #ClrGrf 65280 #LineWidth 2 \r\n"
            "0,5\t1e-008\r\n"
            "12:00:00\t2,25\r\n");
  EXPECT_FALSE(writer.Save(path + "/below_a_file.dtu"));
}

TEST(DtuWriter, ReportKeysHaveNoTrailingBlanks) {
  DtuWriter writer;
  writer.AddHeader(DtuReportHeader{.narrowspec = 1, .window = DtuWindow{1, 2, 3, 4}, .curves = {{0, 255, 1}}});
  EXPECT_EQ(writer.Text(),
            "#Osc 0 #Narrowspec 1 #TypeXAxis 0 #TypeYAxis 0 #TypeLine 1 #ClrFon 16777215\n"
            "#MathLX 1.000000e+000 #MathDX 2.000000e+000 #MathLY 3.000000e+000 #MathDY 4.000000e+000\n"
            "#ind 0 #ClrGrf 255 #LineWidth 1\n");
}

}  // namespace
}  // namespace qelora::formats
