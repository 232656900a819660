#include <gtest/gtest.h>

#include "generators/common/control/law_host.h"
#include "support/shaker/stand.h"

namespace qelora::shaker {
namespace {

using namespace std::chrono_literals;

/// Drives with 1 V as long as it may.
class SteadyLaw : public ControlLaw {
 public:
  explicit SteadyLaw(const LawContext& context) : ControlLaw(context, kLawStep) { output().SetAttenuation(1); }

 private:
  void Cycle() override {
    const double now_s = port().Time(port().Echo()).value();
    std::ignore = output().CompleteCycle(now_s - 0.1, now_s - 0.05);
    const double start_s = output().DriveEnd().value_or(now_s + 0.5);
    if (start_s < now_s + 1) output().Continue(start_s, std::vector<float>(50'000, 1000));
  }
  void OnInterruption() override {}
};

TEST(ControlLaw, AsksBeforeItGoesOnAfterTheComputerHasSlept) {
  test::ShakerStand stand;
  SteadyLaw law(stand.Context());
  const auto peak = [&](double seconds) {
    return test::PeakOf(stand.OutputBetween(stand.Now() - seconds, stand.Now()));
  };
  stand.Run(law, 4);
  ASSERT_NEAR(peak(1), 1000, 1);
  stand.clock().Advance(1h);
  stand.Run(law, 10);
  EXPECT_EQ(stand.CountInJournal("Обрыв связи по каналу!"), 1);
  EXPECT_EQ(peak(9.5), 0);
  law.Resume();
  stand.Run(law, 4);
  EXPECT_NEAR(peak(1), 1000, 1);
}

TEST(LawHost, ALawThatWasStoppedWhileItWasBeingMadeNeverDrives) {
  test::ShakerStand stand;
  LawHost host;
  const int stops = host.Stops();
  auto law = std::make_unique<SteadyLaw>(stand.Context());
  host.StopAtOnce();
  host.Start(std::move(law), stops);
  ASSERT_EQ(stand.Events().size(), 1);
  EXPECT_EQ(stand.Events()[0].kind, LawEvent::Kind::kEnded);
}

}  // namespace
}  // namespace qelora::shaker
