#include "analysis/common/analyser_chart.h"

#include <gtest/gtest.h>

namespace qelora::analysis {
namespace {

TEST(AnalyserChart, ItsTextsAreDarkOnTheLightBackground) {
  struct Chart : AnalyserChart {
  } chart;
  const auto grey = [](activex::OleColor color) { return qGray(activex::FromOleColor(color).rgb()); };
  for (const activex::OleColor color : {chart.ClrDig(), chart.ClrCrs(), chart.ClrLeg()}) {
    EXPECT_GT(grey(chart.ClrFon()) - grey(color), 100) << std::hex << color;
  }
}

}  // namespace
}  // namespace qelora::analysis
