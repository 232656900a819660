#include <gtest/gtest.h>

#include <QScopeGuard>
#include <atomic>
#include <thread>

#include "generators/common/control/law_host.h"
#include "server/dataport/dataport.h"
#include "support/rig.h"
#include "support/shaker/stand.h"
#include "support/wait.h"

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

/// Its step goes on until it is let go.
class BusyLaw : public ControlLaw {
 public:
  BusyLaw(const LawContext& context, const std::function<void()>& begin, const std::atomic<bool>& may_end)
      : ControlLaw(context, kLawStep), begin_(begin), may_end_(may_end) {}

 private:
  void Cycle() override {
    begin_();
    may_end_.wait(false);
  }
  void OnInterruption() override {}

  const std::function<void()> begin_;
  const std::atomic<bool>& may_end_;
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

TEST(LawHost, AStopClosesTheAttenuatorWhileTheLawIsInTheMiddleOfAStep) {
  const test::Rig rig(test::RigModule{.inputs = {test::Dc(0)}, .dac_outputs = 1});
  dataport::CDataportCtrl data;
  ASSERT_EQ(data.ConnectDac(0), 0);
  ChannelId echo = 0;
  data.IdChanDac(0, &echo);
  std::atomic<bool> is_open = false, may_end = false;
  LawHost host;
  std::jthread stop;
  const QScopeGuard let_go([&] {
    may_end = true;
    may_end.notify_all();
  });
  host.SetPort(std::make_unique<ServerPort>(data, data, GENERATORINFO{.dac_channel = 0, .id = echo}));
  const auto open = [&] { is_open = data.SetAttenuation(0, 1) == 0; };
  const LawContext context{.port = *host.port(), .clock = platform::ClockThroughSleep(), .listener = [](auto&) {}};
  host.Start(std::make_unique<BusyLaw>(context, open, may_end), host.Stops());
  ASSERT_TRUE(test::WaitFor([&] { return is_open.load(); }));
  stop = std::jthread([&] { host.StopAtOnce(); });
  EXPECT_TRUE(test::WaitFor([&] { return data.GetAttenuation(0) == 0; }));
}

}  // namespace
}  // namespace qelora::shaker
