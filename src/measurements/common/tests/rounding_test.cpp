#include "measurements/common/rounding.h"

#include <gtest/gtest.h>

namespace qelora::measurements {
namespace {

TEST(RoundedText, ShowsNoSmallThresholdAsAnother) {
  const struct {
    float value;
    const char* text;
  } cases[] = {{0.005f, "0.005"},   {-0.0123f, "-0.0123"}, {0.5f, "0.50"},
               {26.5258f, "26.53"}, {0, "0.00"},           {1e-9f, "0.00"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(RoundedText(value, 2), text);
}

}  // namespace
}  // namespace qelora::measurements
