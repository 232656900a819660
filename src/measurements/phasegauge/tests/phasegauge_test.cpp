#include <QListView>
#include <cmath>
#include <numbers>

#include "measurements/phasegauge/main_dialog.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::phasegauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(phasegauge, .settings_file = "phg01.cfg", .block_size = 624, .copy_data_code = 1,
                           .family = frame::Family::kOlder, .probe = {612, 0});

TEST(PhaseMeter, AnAngleEndsWithItsSignal) {
  constexpr frame::ChannelLevels kLevels{10, 0.001f};
  PhaseMeter meter;
  Phase phase;
  const auto measure = [&](double turns) {
    const std::vector<float> reference = SineBlock(1000, turns / 1000, 1, 180);
    phase = meter.Measure({reference, kLevels}, {SineBlock(1000, turns / 1000, 1, 150), kLevels}, phase);
    return phase.Degrees();
  };
  EXPECT_NEAR(measure(1.9), 30, 0.1);
  EXPECT_NEAR(measure(1), 30, 0.1) << "It has one rising crossing.";
  for (int block = 0; block < 20; ++block) measure(1);
  EXPECT_TRUE(std::isnan(phase.radians));
}

class Phasegauge : public testing::Test {
 protected:
  enum Input { kReference, kLags30, kLeads170, kLagsHalfDegree, kLags18Seconds, kConstant };

  Rig rig_{RigModule{.bits = 32,
                     .inputs = {Sum({Sine(250, 1), Dc(0.5)}), Sum({Sine(250, 2, -30), Dc(-1), Sine(750, 0.5, 10)}),
                                Sine(250, 1, 170), Sine(250, 9, -0.5), Sine(250, 9, -0.005), Dc(1)}}};
  Client client_;
};

TEST_F(Phasegauge, ShowsAndPublishesALagBesideAConstantAndAHarmonic) {
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(NumberIn(Control(meter, "angle")), std::nullopt) << "before the first reading";
  Click(Control(meter, "fast"));
  Choose(Control<QComboBox>(meter, "measured"), kLags30);
  EXPECT_TRUE(WaitForText(Control(meter, "angle"), "Ф 30.000"));
  EXPECT_EQ(TextOf(Control(meter, "angle_unit")), "Град");
  EXPECT_EQ(TextOf(Control(meter, "radians")), "Ф 0.5236");
  EXPECT_EQ(meter.windowTitle(), "Фазометр - ( " + client_.Commentary(0) + " / " + client_.Commentary(1) + " )");

  const int published = client_.WaitForChannel("Фаза " + client_.Commentary(kReference));
  EXPECT_EQ(client_.Conversion(published), "град");
  for (const float degrees : client_.ReadNext(published, 10'000)) ASSERT_NEAR(degrees, 30, 5e-4);
}

TEST_F(Phasegauge, ShowsSmallAnglesInMinutesAndSeconds) {
  RunningDialog<MainDialog> meter;
  Click(Control(meter, "fast"));
  const struct {
    Input input;
    double shown;
    const char* unit;
  } cases[] = {{kLagsHalfDegree, 30, "мин"}, {kLeads170, -170, "Град"}, {kLags18Seconds, 18, "сек"}};
  for (const auto& [input, shown, unit] : cases) {
    Choose(Control<QComboBox>(meter, "measured"), input);
    EXPECT_TRUE(WaitForReading(Control(meter, "angle"), shown, 0.05));
    EXPECT_EQ(TextOf(Control(meter, "angle_unit")), unit);
  }
  const Publisher silent("Silent", 1000);
  Choose(Control<QComboBox>(meter, "measured"), "Silent");
  EXPECT_EQ(TextOf(Control(meter, "angle")), "Ф *****");
  EXPECT_EQ(TextOf(Control(meter, "radians")), "Ф *****");
}

TEST(PhasegaugeAlone, SaysThatThereAreNoChannelsAndCloses) {
  RunningDialog<MainDialog> meter;
  const auto wait = [&] { EXPECT_TRUE(WaitFor([&] { return meter.IsClosing(); })); };
  EXPECT_TRUE(InModalDialog(wait, [](QWidget& box) { EXPECT_EQ(TextOf(box), "Не найдены каналы данных"); }));
}

TEST_F(Phasegauge, LeavesItsOwnChannelOutAndStillPicksTheOneAfterIt) {
  RunningDialog<MainDialog> meter;
  const int own = client_.WaitForChannel("Фаза " + client_.Commentary(kReference));
  const Publisher later("Later", 25'000);
  auto& list = Control<QComboBox>(meter, "measured");
  ASSERT_TRUE(WaitFor([&] { return list.itemText(own + 1) == "Later"; }));
  EXPECT_TRUE(static_cast<QListView*>(list.view())->isRowHidden(own));

  Choose(list, own + 1);
  EXPECT_TRUE(meter.windowTitle().endsWith("/ Later )"));
}

TEST_F(Phasegauge, StaysOnTheChosenOfTwoChannelsWithOneIdentity) {
  Publisher chosen("Chosen", 25'000), twin("Twin", 25'000);
  for (Publisher* publisher : {&chosen, &twin}) ASSERT_EQ(publisher->SetID(0, 77), 0);
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "measured"), client_.WaitForChannel("Chosen"));
  Click(Control(meter, "fast"));
  EXPECT_TRUE(meter.windowTitle().endsWith("/ Chosen )")) << meter.windowTitle().toStdString();
}

TEST_F(Phasegauge, ComparesChannelsOfDifferentRatesAtTheSameMoments) {
  const auto publish = [](Publisher& source, int rate_hz, double degrees) {
    std::vector<float> tone(rate_hz * 5 / 2);
    for (int k = 0; k < std::ssize(tone); ++k) {
      tone[k] = 100 * std::sin(2 * std::numbers::pi * (250.0 * k / rate_hz + degrees / 360));
    }
    source.Append(tone);
  };
  Publisher fast("Fast", 25'000), slow("Slow", 12'500);
  publish(fast, 25'000, 0);
  publish(slow, 12'500, -30);

  RunningDialog<MainDialog> meter;
  for (const auto& [reference, measured, degrees] : {std::tuple("Fast", "Slow", 30), {"Slow", "Fast", -30}}) {
    Choose(Control<QComboBox>(meter, "reference"), client_.WaitForChannel(reference));
    Choose(Control<QComboBox>(meter, "measured"), client_.WaitForChannel(measured));
    EXPECT_TRUE(WaitForReading(Control(meter, "angle"), degrees, 0.002));
    EXPECT_EQ(client_.Frequency(client_.WaitForChannel(QString("Фаза ") + reference)),
              client_.Frequency(client_.WaitForChannel(reference)));
  }
}

TEST_F(Phasegauge, ComparesNothingAcrossAPauseOfTheModules) {
  HostedProgram meter("phasegauge");
  for (const auto& [code, value] : {std::pair{2, 0}, {0, int{kReference}}, {1, int{kLags30}}})
    meter.SetParam(code, value);
  ASSERT_TRUE(meter.WaitForValue(30, 1e-3));
  // While it is off, only the other channel's time moves on.
  for (const int on : {0, 1}) {
    ASSERT_EQ(client_.OnOffChannel(0, kReference, on), on);
    client_.WaitSeconds(kLags30, 0.5);
  }
  for (int reading = 0; reading < 20; ++reading) {
    const std::vector<float> degrees = meter.NextResult();
    ASSERT_EQ(degrees.size(), 1);
    EXPECT_NEAR(degrees[0], 30, 0.01);
  }
}

TEST(PhasegaugeAlone, ReadsFiveHertzFromBlocksOfOneAndAHalfPeriods) {
  const Rig rig(RigModule{.inputs = {Sine(5, 1), Sine(5, 1, -30)}});
  HostedProgram meter("phasegauge");
  for (const int code : {1, 2}) meter.SetParam(code, 2 - code);
  ASSERT_TRUE(meter.WaitForValue(30, 0.1));
  for (int result = 0; result < 20; ++result) EXPECT_NEAR(meter.NextResult().at(0), 30, 0.1);
}

TEST(PhasegaugeAlone, GivesNoAngleWithoutASignalOnEitherChannel) {
  const Rig rig(RigModule{.inputs = {Sine(250, 1), Sine(250, 1, -30), Noise(0.001, 1)}});
  HostedProgram meter("phasegauge");
  meter.SetParam(2, 0);
  for (const auto& [reference, measured] : {std::pair(0, 2), {2, 0}}) {
    meter.SetParam(0, 0);
    meter.SetParam(1, 1);
    ASSERT_TRUE(meter.WaitForValue(30, 0.1));
    meter.SetParam(0, reference);
    meter.SetParam(1, measured);
    EXPECT_TRUE(WaitFor([&] { return std::isnan(meter.NextResult().at(0)); }));
    for (int result = 0; result < 10; ++result) EXPECT_TRUE(std::isnan(meter.NextResult().at(0)));
  }
}

TEST(PhasegaugeAlone, ReadsAWellBalancedMachineAlsoByShortPulses) {
  // One turn of 500 Hz in every 40 ms.
  const QString key_phasor = Gated(Sine(500, 0.3), 0, 0.002, 0.04);
  const Rig rig(RigModule{.inputs = {Sine(25, 1), key_phasor, Sum({Sine(25, 0.001, -30), Noise(1e-4, 1)})}});
  HostedProgram meter("phasegauge");
  meter.SetParam(1, 2);
  meter.SetParam(2, 0);
  // The pulse's fundamental falls through 0 in its middle, 9 degrees after its start.
  for (const auto& [reference, degrees] : {std::pair(0, 30), {1, 30 + 180 - 9 - 360}}) {
    meter.SetParam(0, reference);
    ASSERT_TRUE(meter.WaitForValue(degrees, 2));
    for (int result = 0; result < 3; ++result) EXPECT_NEAR(meter.NextResult().at(0), degrees, 2);
  }
}

TEST(PhasegaugeAlone, ReadsAnIntegratedVibration) {
  // 1.6 mm/s, where the filter states a range of a million.
  const Rig rig(RigModule{.inputs = {Sine(1000, 1), Sine(1000, 0.1)}, .channels = {{}, {"Sensor", "g", 0.1}}});
  HostedProgram filter("Filtration");
  for (const auto& [code, value] : {std::pair(10, 1), {11, 3}, {12, 1}, {13, 10}}) filter.SetParam(code, value);
  Client client;
  HostedProgram meter("phasegauge");
  meter.SetParam(1, client.WaitForChannel("Фильтр 1"));
  EXPECT_TRUE(meter.WaitForValue(90, 5));
}

TEST_F(Phasegauge, ObeysAUnitHost) {
  HostedProgram meter("phasegauge");
  meter.SetParam(2, 0);
  meter.SetParam(0, kLags30);
  meter.SetParam(1, kLeads170);
  EXPECT_TRUE(meter.WaitForValue(160, 1e-3));
  meter.SetParam(3, 1);
  EXPECT_TRUE(meter.WaitForValue(2.79253, 1e-4));
}

}  // namespace
}  // namespace qelora::phasegauge
