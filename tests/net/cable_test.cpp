// A module whose network cable is pulled out.

#include "link_test.h"
#include "qxadc/qxadc.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

using namespace qxadc;

class Cable : public LinkTest {};

TEST_F(Cable, IsMissedWithinAMinuteAlsoWhileAProgramHasExclusiveAccess) {
  constexpr char kAddress[] = "10.9.0.1";
  std::optional<ExtraAddress> cable(kAddress);
  const Rig rig(OnEthernet({.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(1)}}, kAddress));
  ASSERT_EQ(AdcStart(19, 67) | QxExclusive1Open(19, 67), kOk);
  cable.reset();
  EXPECT_TRUE(WaitFor([] { return QxnetGetReady(19, 67) == kLinkAdcLost; }));
}

}  // namespace
}  // namespace qelora::test
