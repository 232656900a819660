#include <cmath>

#include "graphs/multiscope/result_table.h"
#include "mutation/reader.h"

namespace qelora::test {
namespace {

QByteArray SampleSweepTable() {
  const graphs::Sweep sweep{
      .rate_hz = 48'000, .traces = {{{.name = "a", .unit = "мВ"}, {1, -2, 3e-9f, 4}}, {{.unit = "%"}, {5, 6, 7, 8}}}};
  return graphs::SweepTable(sweep, multiscope::kTableStyle, "a.dtu", QDateTime({2025, 1, 1}, {0, 0}));
}

bool ReadSweepTable(const QByteArray& bytes) {
  const std::optional<graphs::Sweep> table = multiscope::ParseTable(bytes, 8);
  if (!table) return false;
  EXPECT_TRUE(table->Length() >= 2 && table->rate_hz > 0 && std::isfinite(table->rate_hz));
  for (const graphs::Trace& trace : table->traces) EXPECT_EQ(std::ssize(trace.samples), table->Length());
  return true;
}

constexpr Reader kScopeReaders[] = {{"SweepTable", SampleSweepTable, ReadSweepTable}};
INSTANTIATE_TEST_SUITE_P(Scopes, Mutants, testing::ValuesIn(kScopeReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
