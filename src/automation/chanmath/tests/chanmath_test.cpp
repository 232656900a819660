#include <QTimer>
#include <cmath>
#include <numbers>

#include "automation/chanmath/main_dialog.h"
#include "dsp/statistics.h"
#include "platform/waiting.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::chanmath {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(chanmath, .settings_file = "chmath01.cfg", .block_size = 640, .copy_data_code = 0,
                           .family = frame::Family::kFrame, .probe = {620, 7});

TEST(Formula, EachOperationGivesItsValueAndLevelsAndKeepsGaps) {
  using enum Operation;
  // A is 3 of 30 in steps of 0.3, and B is 4 of 40 in steps of 0.4.
  const struct {
    Operation operation;
    float value, maximum, minimal;
  } cases[] = {{kAdd, 7, 70, 0.7},          {kSubtract, 1, 70, 0.7}, {kMultiply, 12, 1200, 0.12},
               {kDivide, 0.75, 75, 0.0075}, {kMaximum, 4, 40, 0.3},  {kMinimum, 3, 40, 0.3},
               {kMean, 3.5, 35, 0.35},      {kModulus, 5, 50, 0.5},  {kGeometricMean, 3.4641, 34.641, 0.34641}};
  for (const auto& [operation, value, maximum, minimal] : cases) {
    SCOPED_TRACE(static_cast<int>(operation));
    const Formula formula{operation, -2, -1};
    std::vector<float> a{3, NAN, 3};
    formula.Apply(a, std::vector<float>{4, 4, NAN});
    EXPECT_NEAR(a[0], -2 * value - 1, 1e-4);
    EXPECT_TRUE(std::isnan(a[1]) && std::isnan(a[2]));
    const Levels levels = formula.LevelsOf({30, 0.3}, {40, 0.4});
    EXPECT_NEAR(levels.maximum, 2 * maximum + 1, 1e-3);
    EXPECT_NEAR(levels.minimal, 2 * minimal, 1e-5);
  }
}

class Chanmath : public testing::Test {
 protected:
  enum Input { kSine, kCosine, kOneVolt, kTwoVolts, kTone };

  static void Pick(QWidget& window, int a, int b, Operation operation) {
    Choose(Control<QComboBox>(window, "channel_a"), a);
    Choose(Control<QComboBox>(window, "channel_b"), b);
    Choose(Control<QComboBox>(window, "operation"), static_cast<int>(operation));
  }

  Rig rig_{RigModule{.bits = 32, .inputs = {Sine(123.4, 3), Sine(123.4, 3, 90), Dc(1), Dc(2), Sine(2000, 1)}}};
  Client client_;
};

TEST_F(Chanmath, PublishesAndShowsAScaledModulus) {
  RunningDialog<MainDialog> window;
  Pick(window, kSine, kCosine, Operation::kModulus);
  test::ExpectTypedNumbers(-1e6, 1e6, [&](const QString& text) {
    Type(Control(window, "multiplier"), text);
    return window.settings().multiplier;
  });
  Type(Control(window, "multiplier"), "2");
  Type(Control(window, "offset"), "1");
  Type(Control(window, "offset"), "none");
  EXPECT_TRUE(client_.WaitForLevel("Мо " + client_.Commentary(kSine), 12'500, 6001, 1));
  EXPECT_TRUE(WaitForText(Control(window, "mean"), "   6001"));
  EXPECT_EQ(TextOf(Control(window, "symbol")), "|");
  EXPECT_EQ(TextOf(Control(window, "multiplier")), "2.000");
}

TEST_F(Chanmath, KeepsToItsChannelsWhileOthersComeAndGoAndAtTheNextStart) {
  std::optional<Publisher> first(std::in_place, "First", 25'000);
  const Publisher second("Second", 25'000);
  std::optional<RunningDialog<MainDialog>> window(std::in_place);
  Pick(*window, client_.WaitForChannel("Second"), kOneVolt, Operation::kAdd);
  first.reset();
  ASSERT_TRUE(WaitFor([&] { return !window->channels().Names().contains("First"); }));
  EXPECT_EQ(TextOf(Control(*window, "channel_a")), "Second");

  window.reset();
  first.emplace("Before it", 25'000);
  client_.WaitForChannel("Before it");
  window.emplace();
  EXPECT_EQ(TextOf(Control(*window, "channel_a")), "Second");
  EXPECT_EQ(TextOf(Control(*window, "channel_b")), client_.Commentary(kOneVolt));
}

TEST_F(Chanmath, StartsOnItsChannelsThoughTheListHadShiftedJustBeforeItsEnd) {
  std::optional<Publisher> first(std::in_place, "First", 1000), second(std::in_place, "Second", 1000);
  const Publisher chosen("Chosen", 1000), last("Last", 1000);
  std::optional<RunningDialog<MainDialog>> window(std::in_place);
  const int channel = client_.WaitForChannel("Chosen");
  Pick(*window, channel, channel, Operation::kMaximum);
  std::vector<std::unique_ptr<Client>> keep_its_number;  // So that the next copy has the same settings file.
  const auto leave = [&](std::optional<Publisher>& leaving, const char* name) {
    leaving.reset();
    // Without the event loop, in which the program would hear of it.
    ASSERT_TRUE(platform::PollUntil([&] { return !client_.FindChannelByName(name); }, kPatience));
    keep_its_number.push_back(std::make_unique<Client>());
  };
  leave(first, "First");
  window.reset();
  leave(second, "Second");
  window.emplace();
  EXPECT_EQ(window->settings().channel_a, client_.FindChannelByName("Chosen"));
}

TEST_F(Chanmath, GoesOnWhenItsChannelsTimeIsSetBack) {
  Publisher sensor("Sensor", 100);
  RunningDialog<MainDialog> window;
  const int channel = client_.WaitForChannel("Sensor");
  Pick(window, channel, channel, Operation::kAdd);
  for (const auto& [first_s, level] : {std::pair(50'000, 1000.f), {1, 2000.f}}) {
    double end_s = first_s;
    const auto is_added = [&] {
      sensor.PutData(0, end_s += 0.1, std::vector(10, level));
      return TextOf(Control(window, "mean")).toDouble() == 2 * level;
    };
    EXPECT_TRUE(WaitFor(is_added)) << first_s;
  }
}

TEST_F(Chanmath, SubtractsAndDividesForAUnitHost) {
  HostedProgram program("chanmath");
  program.SetParam(0, kOneVolt);
  program.SetParam(1, kTwoVolts);
  program.SetParam(2, 1);
  const QString name = client_.Commentary(kOneVolt), unit = client_.Conversion(kOneVolt);
  EXPECT_TRUE(client_.WaitForLevel("А- " + name, 5000, 1000, 0.5));
  program.SetParam(2, 3);
  EXPECT_TRUE(client_.WaitForLevel("А: " + name, 5000, 0.5, 0.001));
  EXPECT_EQ(client_.Conversion(client_.WaitForChannel("А: " + name)), unit + "/" + unit);
  program.SetParam(2, 12);
  program.SetParam(3, -1);
  program.SetParam(4, 14.2);
  EXPECT_TRUE(client_.WaitForLevel("СГ " + name, 5000, -1400, 0.5));
}

TEST_F(Chanmath, KeepsTheToneOfASomewhatFasterChannelAndPublishesInfinities) {
  Publisher zero("Zero", 20'000);
  RunningDialog<MainDialog> window;
  Pick(window, client_.WaitForChannel("Zero"), kTone, Operation::kAdd);
  const int sum = client_.WaitForChannel("А+ Zero");
  const double end_s = zero.Append(std::vector<float>(20'000 * static_cast<int>(client_.CurrentTime(0) + 2)));
  EXPECT_EQ(client_.Frequency(sum), 20'000);
  EXPECT_NEAR(Rms(client_.ReadAt(sum, end_s - 0.1, 10'000)) * std::sqrt(2), 1000, 1);

  Pick(window, kOneVolt, client_.WaitForChannel("Zero"), Operation::kDivide);
  const double later_s = zero.Append(std::vector<float>(10'000));
  EXPECT_EQ(client_.ReadAt(sum, later_s - 0.1, 1)[0], INFINITY);
  EXPECT_TRUE(WaitForText(Control(window, "mean"), "No Data"));
}

TEST_F(Chanmath, GoesOnWithAChannelOfLessThanOneSampleInAStep) {
  Publisher slow("Slow", 0.5);
  RunningDialog<MainDialog> window;
  const int source = client_.WaitForChannel("Slow");
  Pick(window, source, source, Operation::kMultiply);
  const double end_s = slow.Append(std::vector<float>(100, 3));
  EXPECT_EQ(client_.ReadAt(client_.WaitForChannel("А* Slow"), end_s, 20), std::vector<float>(20, 9));
}

TEST_F(Chanmath, FollowsARecordFromItsStart) {
  RunningDialog<MainDialog> window;
  // A record waits for every reader, but not for a publisher, and leaves out what nobody has asked for.
  QTimer reading;
  reading.callOnTimeout([&] {
    for (const int channel : {0, 1}) client_.NumFileUsed(channel);
  });
  reading.start(10);
  window.port().PointAllInfo().reader_paced = 1;
  LaggingRecord record(window.port());
  ASSERT_TRUE(WaitFor([&] { return window.channels()[0].name == "Tone1"; }));
  Pick(window, 0, 1, Operation::kSubtract);
  ASSERT_TRUE(record.PlayToEnd());
  // Two unit phasors 90° apart differ by √2.
  EXPECT_NEAR(Rms(client_.ReadAt(client_.WaitForChannel("А- Tone1"), 3.5, 25'000)), 1, 1e-3);
}

TEST_F(Chanmath, TellsOfRatesThatLieTooFarApart) {
  Publisher rare("Rare", 0.001);
  RunningDialog<MainDialog> window;
  ASSERT_TRUE(InModalDialog([&] { Choose(Control<QComboBox>(window, "channel_b"), client_.WaitForChannel("Rare")); },
                            [](QWidget& box) { EXPECT_TRUE(TextOf(box).contains("«Rare» слишком различаются")); }));
  EXPECT_EQ(TextOf(Control(window, "mean")), "No Data");
  Choose(Control<QComboBox>(window, "channel_b"), kOneVolt);
  Pick(window, kTwoVolts, kOneVolt, Operation::kAdd);
  EXPECT_TRUE(client_.WaitForLevel("А+ " + client_.Commentary(kTwoVolts), 5000, 3000, 1));
}

TEST(ChanmathRates, EqualTonesOfModulesWithOtherRatesCancelAlsoAfterAPause) {
  const auto tone = [](double dc_v, double hz) { return Sum({Dc(dc_v), Sine(hz, 1, 40)}); };
  for (const auto& [type, rate_hz] : {std::pair(15, 12'500.0), {15, 12e6 / 360}, {16, 58'125.0}}) {
    const Home home;  // The host of the former modules may still run, and they would be listed first.
    // A channel has its rate in single precision. By that 33,333.3 Hz would be 0.4 µs off after 10 s, which shows.
    const double true_to_known = rate_hz / static_cast<float>(rate_hz);
    const RigModule first{.inputs = {tone(1, 2000)}, .dac_outputs = 1};
    const RigModule second{.type = type, .serial = 7, .rate_hz = rate_hz, .inputs = {tone(2, 2000 * true_to_known)}};
    for (const RigModule& module : {first, second}) ShareStartSignal(module);
    const Rig rig({first, second});
    Client client;
    HostedProgram program("chanmath");
    program.SetParam(0, 0);
    program.SetParam(1, 1);
    program.SetParam(2, 1);
    const QString name = "А- " + client.Commentary(0);
    EXPECT_TRUE(client.WaitForLevel(name, 10'000, 1000, 5)) << rate_hz;
    const double start_s = client.CurrentTime(client.WaitForChannel(name));
    dataport::CDataportCtrl generator;
    ASSERT_EQ(generator.ConnectDac(0), 0);
    // The pause comes as soon as the server gets to it, and then both must go on for a while.
    std::vector<float> difference;
    EXPECT_TRUE(WaitFor([&] {
      constexpr std::int64_t kAfterPause = 12'500, kLongest = 100'000;
      const int channel = client.WaitForChannel(name);
      const double now_s = client.CurrentTime(channel);
      difference.resize(std::clamp(dataport::SampleAtTime(now_s - start_s, 25'000), kAfterPause, kLongest));
      return client.GetData(channel, 0, now_s, difference) >= 0 && dsp::HasNan(difference) &&
             dsp::AllFinite(std::span(difference).last(kAfterPause));
    })) << rate_hz;
    // By the known rate 33,333.3 Hz begins after the pause up to 0.04 µs off for each second before it.
    const double tolerance_mv = 5 + 0.5 * client.CurrentTime(0);
    EXPECT_TRUE(std::ranges::none_of(difference, [&](float mv) { return std::abs(mv - 1000) > tolerance_mv; }))
        << rate_hz;
  }
}

/// A channel of 5 Hz, always zero, that comes later than the rings of two others last.
class SlowAndFast : public testing::Test {
 protected:
  enum Input { kRamp, kSine };

  SlowAndFast() {
    feeding_.callOnTimeout([this] {
      constexpr double kLateS = 0.7;
      const auto due = static_cast<std::int64_t>((client_.CurrentTime(kRamp) - kLateS) * 5);
      if (due > fed_) slow_.Append(std::vector<float>(due - std::exchange(fed_, due)));
    });
    feeding_.start(50);
    slow_channel_ = client_.WaitForChannel("Slow");
  }

  const Rig rig_{RigModule{.rate_hz = 500'000, .inputs = {Ramp(), Sine(0.5, 1)}}};
  Client client_;
  Publisher slow_{"Slow", 5};
  QTimer feeding_;
  std::int64_t fed_ = 0;
  int slow_channel_ = 0;
  RunningDialog<MainDialog> window_;
};

TEST_F(SlowAndFast, EverySampleOfAFastFirstChannelIsPublished) {
  constexpr std::size_t kBlock = 50'000, kWanted = 2 * server::kRingSizes[0];
  constexpr std::size_t kPeriod = 32'768;
  Choose(Control<QComboBox>(window_, "channel_b"), slow_channel_);
  const int sum = client_.WaitForChannel("А+ " + client_.Commentary(kRamp));
  std::vector<float> ramp;
  const double start_s = client_.CurrentTime(kRamp) + 3;
  for (int n = 0; n < 300 && ramp.size() < kWanted; ++n) {
    const auto block = client_.TryReadAt(sum, start_s + 0.1 * n, kBlock);
    if (!block) ramp.clear();  // The test was held up.
    if (block) ramp.insert(ramp.end(), block->begin(), block->end());
  }
  ASSERT_EQ(ramp.size(), kWanted);
  std::size_t breaks = 0;
  for (std::size_t i = 1; i < ramp.size(); ++i) breaks += !(ramp[i] > ramp[i - 1]);
  EXPECT_LE(breaks, kWanted / kPeriod + 1);
}

TEST_F(SlowAndFast, AFastSecondChannelKeepsItsTime) {
  Choose(Control<QComboBox>(window_, "channel_a"), slow_channel_);
  Choose(Control<QComboBox>(window_, "channel_b"), kSine);
  const int sum = client_.WaitForChannel("А+ Slow");
  const std::vector<float> sine = client_.ReadAt(sum, std::ceil(client_.CurrentTime(kSine)) + 5, 15);
  // Ten samples make a period.
  for (std::size_t i = 1; i + 1 < sine.size(); ++i) {
    EXPECT_NEAR(sine[i - 1] + sine[i + 1], 2 * std::cos(std::numbers::pi / 5) * sine[i], 5) << i;
  }
}

}  // namespace
}  // namespace qelora::chanmath
