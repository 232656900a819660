#include "analysis/crossspec/nyquist_band.h"

#include <gtest/gtest.h>

#include <vector>

namespace qelora::crossspec {
namespace {

constexpr BandScale kScale{.half_rate_hz = 12'500, .block_length = 4096};

TEST(NyquistBand, CountsItsLinesAndStaysWithinTheSpectrum) {
  const std::vector<float> curve(2048);
  const struct {
    double from_hz, to_hz;
    int first_line, line_count, delivered;
  } cases[] = {{1000, 2000, 164, 164, 164}, {0, 12'500, 1, 2048, 2047}, {12'499, 12'500, 2048, 1, 0}};
  for (const auto& [from_hz, to_hz, first_line, line_count, delivered] : cases) {
    const NyquistBand band = kScale.Band(from_hz, to_hz);
    EXPECT_EQ(band.first_line, first_line);
    EXPECT_EQ(band.line_count, line_count);
    EXPECT_EQ(band.Cut(curve).data(), curve.data() + first_line);
    EXPECT_EQ(band.Cut(curve).size(), delivered);
  }
}

TEST(NyquistBand, RefusesEdgesOutsideTheSpectrumButNotItsOwnRoundedEnd) {
  EXPECT_EQ(kScale.FaultOfStart(12'501), "Начальная частота не может превышать 1/2 частоты дискретизации! (12500.00)");
  EXPECT_EQ(kScale.FaultOfEnd(12'501, 0), "Конечная частота не может превышать 1/2 частоты дискретизации! (12500.00)");
  EXPECT_EQ(kScale.FaultOfEnd(100, 100), "Конечная частота не может быть меньше начальной!");

  const BandScale slow{.half_rate_hz = 2.90625, .block_length = 100};
  EXPECT_FALSE(slow.FaultOfEnd(2.91, 0));
  EXPECT_EQ(slow.Band(0, 2.91).line_count, 50);
}

}  // namespace
}  // namespace qelora::crossspec
