#include "analysis/common/cross_spectrum.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "analysis/common/cross_table.h"
#include "platform/files.h"

namespace qelora::analysis {
namespace {

TEST(CrossPoint, OwnNoiseIsWhatCoherenceLeaves) {
  EXPECT_DOUBLE_EQ((CrossPoint{{0, 3}, 5, 5}.Coherence()), 0.6);
  EXPECT_DOUBLE_EQ((CrossPoint{{0, 1}, 10, 2.5}.OwnNoise()), 2);
  EXPECT_EQ((CrossPoint{{1.0000001, 0}, 1, 1}.OwnNoise()), 0) << "rounding must not give NaN";
}

TEST(CrossTable, HasItsExactBytesAndZerosWhereAChannelIsSilent) {
  CrossSpectrum spectrum(3);
  spectrum.s12[0] = {0, 1};
  spectrum.s11 = {1, 4, 0};
  spectrum.s22 = {1, 0, 4};
  const frame::ChannelInfo first{.name = "A", .unit = "g"}, second{.name = "B", .unit = "%2"};
  const std::vector<double> frequencies{1, 2, 3};
  const std::vector<float> modulus{123.456f, 0, 0};
  const CrossTable table{"Title", "", first, second, "g*%2", "g*%2", 1, 3, frequencies, modulus, spectrum};

  const QTemporaryDir folder;
  EXPECT_FALSE(WriteCrossTable(folder.filePath("missing/table.dtu"), table));
  ASSERT_TRUE(WriteCrossTable(folder.filePath("table.dtu"), table));
  const QByteArray bytes = platform::ReadWholeFile(folder.filePath("table.dtu")).value();
  EXPECT_TRUE(bytes.startsWith("\xEF\xBB\xBFTitle\r\nA  B\r\n\r\nЧастотный диапазон - от 1.00Гц до 3.00Гц\r\nДата:"));
  EXPECT_EQ(bytes.mid(bytes.indexOf("мощность")).toStdString(),
            "мощность\r\nГц\tg*%2\tg*%2\tg*%2\tград\tg^2\t%2^2\r\n"
            "1.000000\t1.234560e+002\t0.000000e+000\t1.000000e+000\t90.000000\t1.000000e+000\t1.000000e+000\t"
            "1.000000\t1.000000e+000\t0.000000e+000\t1.000000e+000\t1.000000e+000\t\r\n"
            "2.000000\t0.000000e+000\t0.000000e+000\t0.000000e+000\t0.000000\t4.000000e+000\t0.000000e+000\t"
            "0.000000\t0.000000e+000\t0.000000e+000\t0.000000e+000\t0.000000e+000\t\r\n"
            "3.000000\t0.000000e+000\t0.000000e+000\t0.000000e+000\t0.000000\t0.000000e+000\t4.000000e+000\t"
            "0.000000\t0.000000e+000\t0.000000e+000\t0.000000e+000\t0.000000e+000\t\r\n");
}

}  // namespace
}  // namespace qelora::analysis
