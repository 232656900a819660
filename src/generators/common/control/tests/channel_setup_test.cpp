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
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kOff, kControl, kControl, kCommonControl));
  setup_.SetStrategy(Strategy::kSingle);
  setup_.Apply();
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kOff, kControl, kMeasuring));
}

struct Stored {
  int id;
  int role;
  int method = 0;
};

TEST_F(Channels, AProjectTakesTheWholeListAndItsNumbersAreTakenWithCare) {
  setup_.Load(std::vector<Stored>{{10, 3}, {12, 1}});
  setup_.Load(std::vector<Stored>{{-1, 2, 7}, {11, 4, 2}});
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kObserving, kOff, kOff));
  EXPECT_EQ(setup_.TestRows()[0].method, Method::kPeak);
  EXPECT_EQ(setup_.TestRows()[1].method, Method::kSelective);
}

TEST_F(Channels, AMissingControlChannelIsNamedUntilItComesOrIsGivenUp) {
  constexpr ChannelId kHighSerial = server::AdcChannelId(15, 40'000, 2);
  setup_.SetSensors({{.id = 10}, {.id = 11}, {.id = 12, .name = "Стол"}});
  setup_.SetSensors({{.id = 10}, {.id = 11}});
  setup_.Load(std::vector<Stored>{{10, 3}, {12, 3}, {kHighSerial, 3}});
  EXPECT_EQ(setup_.MissingControls(), QStringList()) << "one is enough";
  setup_.LoadStrategy(1);
  EXPECT_EQ(setup_.MissingControls(), (QStringList{"3 прибора № 40000", "Стол"}));
  setup_.SetSensors(sensors_);
  EXPECT_EQ(setup_.MissingControls().size(), 1);
  EXPECT_THAT(RolesOf(setup_.TestRows()), ElementsAre(kControl, kOff, kControl, kCommonControl));
  setup_.Apply();
  EXPECT_EQ(setup_.MissingControls(), QStringList());
}

}  // namespace
}  // namespace qelora::shaker
