#include "qxadc/rates.h"

#include <gmock/gmock.h>

namespace qelora::qxadc {
namespace {

TEST(Rates, CodesFollowTheLawOfEachType) {
  const struct {
    int type;
    AdcRateCodes codes;
    int channels;
    std::optional<double> rate_hz;
  } cases[] = {
      {9, {0, 480}, 4, 25'000},  {10, {0, 160}, 3, 25'000}, {12, {0, 1200}, 1, 10'000}, {12, {2, 0}, 1, 25'000},
      {12, {48, 0}, 1, 500'000}, {12, {34, 0}, 1, 500},     {12, {6, 1}, 1, {}},        {14, {3, 0}, 8, 5'000},
      {14, {0, 1}, 8, {}},       {15, {0, 40}, 8, 25'000},  {15, {1, 40}, 8, 12'500},   {15, {0, 0}, 8, {}},
      {16, {0, 1}, 3, 58'125},   {16, {1, 2}, 3, 1'000},    {16, {1, 1}, 20, 500},      {17, {1, 4}, 2, 25'000},
      {17, {2, 2}, 2, 48'000},   {18, {0, 4}, 3, 100},      {19, {0, 9}, 3, 2'500},
  };
  for (const auto& [type, codes, channels, rate_hz] : cases) {
    EXPECT_EQ(AdcRateHz(type, codes, channels), rate_hz) << type << " mode " << +codes.mode << " / " << codes.divider;
  }
}

TEST(Rates, ModuleHasItsOwnClockAndKeepsItsMode) {
  const struct {
    int type;
    RateRule rule;
    double clock_hz;
    std::uint8_t mode;
    double wanted_hz;
    AdcRateCodes codes;
    double rate_hz;
  } cases[] = {{10, RateRule::kOfType, 96e6, 0, 25'000, {0, 1920}, 25'000},
               {9, RateRule::kDivider, 80e6, 1, 250'000, {1, 320}, 250'000},
               {14, RateRule::kDivider, 80e6, 0, 100, {0, 65535}, 80e6 / 65535},
               {15, RateRule::kDivider, 5e5, 7, 1e6, {7, 1}, 500'000},
               {12, RateRule::kSensorDividers, 80e6, 0, 1000, {0, 800}, 100'000},
               {18, RateRule::kOfType, 14.88e6, 1, 900, {1, 1}, 1'000}};
  for (const auto& [type, rule, clock_hz, mode, wanted_hz, codes, rate_hz] : cases) {
    RateLaw law(type);
    law.rule = rule;
    law.clock_hz = clock_hz;
    law.mode = mode;
    const AdcRateCodes nearest = NearestAdcCodes(law, wanted_hz, 2);
    EXPECT_EQ(std::pair(nearest.mode, nearest.divider), std::pair(codes.mode, codes.divider)) << type;
    EXPECT_EQ(AdcRateHz(law, nearest, 2), rate_hz) << type;
  }
}

TEST(Rates, AnyWishGetsTheNearestRate) {
  const struct {
    int type;
    double wanted_hz;
    double rate_hz;
  } cases[] = {{15, 24'900, 25'000}, {15, 720'000, 500'000}, {15, 1e300, 1e6}, {15, 1e-9, 500'000.0 / 65535},
               {14, 16'000, 25'000}, {17, 47'000, 48'000},   {19, 70, 50},     {12, 400'000, 400'000}};
  for (const auto& [type, wanted_hz, rate_hz] : cases) {
    EXPECT_EQ(AdcRateHz(type, NearestAdcCodes(type, wanted_hz, 1), 1), rate_hz) << type << " " << wanted_hz;
  }
  EXPECT_EQ(DacRateHz(NearestDacDivider(30'010)), 30'000);
  EXPECT_THAT(AdcRateList(14, 4), testing::ElementsAre(50'000, 25'000, 5'000, 2'500));
  EXPECT_THAT(AdcRateList(19, 3), testing::ElementsAre(2'500, 1'000, 500, 250, 100, 50));
}

}  // namespace
}  // namespace qelora::qxadc
