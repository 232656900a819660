#include <gtest/gtest.h>

#include <limits>

#include "activex/tachoctl/tachoctl_ctrl.h"
#include "support/wait.h"

namespace qelora::activex {
namespace {

/// Remembers the needle's angle at every repaint.
class WatchedTacho : public CTachoctlCtrl {
 public:
  bool Paints(double degrees) {
    return test::WaitFor([&] { return !painted.empty() && painted.back() == degrees; });
  }

  std::vector<double> painted;

 protected:
  void paintEvent(QPaintEvent* event) override {
    painted.push_back(NeedleDegrees());
    CTachoctlCtrl::paintEvent(event);
  }
};

TEST(Tachoctl, TheNeedleGlidesToItsTargetIsPaintedThereAndRests) {
  WatchedTacho tacho;
  tacho.show();
  tacho.SetMultiplier(1000);
  for (const auto& [value, degrees] : {std::pair{4500.0f, 117.0}, {4562.5f, 118.625}, {4500.0f, 117.0}}) {
    tacho.SetCurrValue(value);
    EXPECT_NE(tacho.NeedleDegrees(), degrees);
    ASSERT_TRUE(tacho.Paints(degrees));
    tacho.painted.clear();
    test::RunEventsFor(std::chrono::milliseconds(80));
    EXPECT_TRUE(tacho.painted.empty());
  }
}

TEST(Tachoctl, StopsAtFullScaleButNotAtZeroAndOutlivesANonNumber) {
  CTachoctlCtrl tacho;
  tacho.SetMultiplier(-5);
  tacho.SetCurrValue(-0.5);
  tacho.SetCurrValue(std::numeric_limits<float>::quiet_NaN());
  EXPECT_TRUE(test::WaitFor([&] { return tacho.NeedleDegrees() == -13; }));
  tacho.Format(5, 1);
  tacho.SetCurrValue(1234.56f);
  EXPECT_EQ(tacho.ValueText(), "1234.6");
  EXPECT_TRUE(test::WaitFor([&] { return tacho.NeedleDegrees() == 260; }));
}

}  // namespace
}  // namespace qelora::activex
