#include "analysis/histview/result_file.h"
#include "dsp/statistics.h"
#include "mutation/reader.h"

namespace qelora::test {
namespace {

QByteArray HistogramTable() {
  return "1\r\n2\r\n3\r\n4\r\n5\r\n6\r\n-2.0\t0.25\t1\r\n-1.0\t2.5e-1\r\n0\t0.5\r\n1 0\r\n";
}

bool CompareWithReference(const QByteArray& bytes) {
  const histview::Axis axis = histview::Axis::ByVoltage(2, 0.001f, 1);
  const auto reference = histview::ReadReference(AsFile(bytes), axis.columns);
  if (!reference) return false;
  EXPECT_TRUE(dsp::AllFinite(*reference));
  histview::SlidingCounts counts(axis, 2, 1);
  counts.Add(std::vector{-1.5f, 0.5f});
  histview::DistributionFitter fitter(axis, histview::YMode::kCounts, {});
  fitter.SetReference(*reference);
  return dsp::Sum(fitter.Fit(counts).curves[histview::kReference]) > 0;
}

constexpr Reader kHistogramReaders[] = {{"Reference", HistogramTable, CompareWithReference}};
INSTANTIATE_TEST_SUITE_P(Histogram, Mutants, testing::ValuesIn(kHistogramReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
