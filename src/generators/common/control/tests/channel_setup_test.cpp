#include "generators/common/control/channel_setup.h"

#include <gmock/gmock.h>

#include "server/shared/channel_kind.h"

namespace qelora::shaker {
namespace {

using enum Role;
using testing::ElementsAre;

std::vector<Role> RolesOf(const std::vector<CHANNELINFO>& rows) {
  std::vector<Role> roles;
  for (const CHANNELINFO& row : rows) roles.push_back(row.role);
  return roles;
}

class Channels : public testing::Test {
 protected:
  Channels() { setup_.SetSensors(sensors_); }

  const std::vector<CHANNELINFO> sensors_{{.id = 10}, {.id = 11}, {.id = 12}};
  ChannelSetup setup_;
};

TEST_F(Channels, EditsReachATestOnlyWhenAppliedAndOutliveASensorsAbsence) {
  setup_.SetRole(10, kControl);
  setup_.SetRole(11, kControl);
  EXPECT_THAT(RolesOf(setup_.WorkingRows()), ElementsAre(kOff, kControl, kOff));
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kOff, kOff, kOff));
  setup_.Apply();
  setup_.SetRole(11, kObserving);
  setup_.Revert();
  setup_.SetSensors({});
  setup_.SetSensors(sensors_);
  EXPECT_THAT(RolesOf(setup_.WorkingRows()), ElementsAre(kOff, kControl, kOff));
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kOff, kControl, kOff));
}

TEST_F(Channels, SeveralControlChannelsGetACommonRowUnlessTheStrategyTakesOne) {
  setup_.SetStrategy(Strategy::kMean);
  setup_.SetRole(11, kControl);
  setup_.SetRole(12, kControl);
  setup_.Apply();
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kOff, kControl, kControl, kCommonControl));
  setup_.SetStrategy(Strategy::kSingle);
  EXPECT_THAT(RolesOf(setup_.WorkingRows()), ElementsAre(kOff, kControl, kMeasuring));
  setup_.Revert();
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kOff, kControl, kMeasuring));
}

TEST_F(Channels, AFilesNumbersAreTakenWithCare) {
  setup_.Load(99, 3);
  setup_.Load(-1, 2, 7);
  setup_.Load(11, 4, 2);
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kObserving, kOff, kOff));
  EXPECT_EQ(setup_.TestRows()[0].method, Method::kPeak);
  EXPECT_EQ(setup_.TestRows()[1].method, Method::kSelective);

  constexpr ChannelId kHighSerial = server::AdcChannelId(15, 40'000, 0);
  setup_.Load(kHighSerial, 3);
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kObserving, kOff, kOff)) << "its module is not there";
}

}  // namespace
}  // namespace qelora::shaker
