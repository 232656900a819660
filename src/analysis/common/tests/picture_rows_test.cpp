#include "analysis/common/picture_rows.h"

#include <gtest/gtest.h>

namespace qelora::analysis {
namespace {

TEST(RowClock, KeepsTheTimeOfRowsThatComeLateTakeLongOrAreMissing) {
  RowClock clock(0.2);
  const struct {
    double end_s, span_s;
    int blank, rows;
  } cases[] = {{1, 0.2, 0, 1},  {1.22, 0.22, 0, 1}, {1.46, 0.24, 0, 1}, {1.72, 0.26, 0, 2},
               {5, 0.2, 15, 1}, {8, 3, 0, 15},      {3, 0.2, 0, 1},     {3.2, 0.2, 0, 1}};
  for (const auto& [end_s, span_s, blank, rows] : cases) {
    const RowPlace place = clock.Take(end_s, span_s);
    EXPECT_EQ(std::pair(place.blank, place.rows), std::pair(blank, rows)) << end_s;
  }
}

}  // namespace
}  // namespace qelora::analysis
