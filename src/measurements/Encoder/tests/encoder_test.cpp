#include <gmock/gmock.h>

#include <QTest>

#include "measurements/Encoder/main_dialog.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::encoder {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(Encoder, .settings_file = "enc01.cfg", .block_size = 768, .copy_data_code = 1,
                           .family = frame::Family::kOlder, .probe = {344, 1}, .fitted = {360, 8});

TEST(FormatAdaptive, GivesSmallerValuesMoreDecimals) {
  const std::pair<double, const char*> cases[] = {
      {1, " 1.0000"},     {100, "100.0000"}, {-500, "-500.000"}, {5000, "5000.00"},    {500'000, " 500000"},
      {-0.5, "-0.50000"}, {0.1, "0.10000"},  {0.01, "0.010000"}, {0.005, "0.0050000"}, {0, "0.0000000"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(FormatAdaptive(value).toStdString(), text);
}

class Encoder : public testing::Test {
 protected:
  QString NameOf(const QString& quantity) { return quantity + " " + client_.Commentary(0); }

  /// Waits until half a second of the speed channel has this value throughout.
  bool PublishesSpeed(float expected) { return client_.WaitForLevel(NameOf("Скорость"), 12'500, expected, 1e-6); }

  /// Phase A, a phase B that leads, one that lags, and a mark for every 25 pulses.
  Rig rig_{RigModule{.inputs = {Square(100, 2, 10), Square(100, 2, 100), Square(100, 2, -80), Square(4, 2, 2)}}};
  Client client_;
};

TEST_F(Encoder, ShowsAndPublishesMotionInEitherDirection) {
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(NumberIn(Control(meter, "speed")), std::nullopt) << "before the first reading";
  EXPECT_EQ(meter.windowTitle(), "Энкодер - " + client_.Commentary(0));
  EXPECT_EQ(TextOf(Control(meter, "unit")), "");
  EXPECT_FALSE(Control(meter, "invert").isEnabled());
  EXPECT_FALSE(Control(meter, "phase_b_level").isVisible());

  Type(Control(meter, "resolution"), "100");
  Type(Control(meter, "unit"), "м");
  Click(Control(meter, "auto_threshold"));
  Type(Control(meter, "upper_threshold"), "1,5");
  Type(Control(meter, "upper_threshold"), "1.7500");
  Type(Control(meter, "upper_threshold"), "high");
  EXPECT_EQ(TextOf(Control(meter, "upper_threshold")), "1.7500");
  for (const char* name : {"auto_threshold", "use_b", "publish_speed"}) Click(Control(meter, name));
  Choose(Control<QComboBox>(meter, "phase_b"), 1);
  EXPECT_TRUE(PublishesSpeed(1));
  EXPECT_TRUE(WaitForText(Control(meter, "speed"), " 1.0000"));
  EXPECT_EQ(TextOf(Control(meter, "speed_unit")), "м/с");
  EXPECT_EQ(client_.Conversion(client_.WaitForChannel(NameOf("Скорость"))), "м/с");
  EXPECT_NEAR(meter.CollectedSettings().parameters.upper_threshold, 2000, 1);

  Click(Control(meter, "publish_position"));
  Choose(Control<QComboBox>(meter, "phase_b"), 2);
  EXPECT_TRUE(PublishesSpeed(-1));
  EXPECT_TRUE(WaitForText(Control(meter, "speed"), " 1.0000"));
  const int position = client_.WaitForChannel(NameOf("Перемещение"));
  const std::vector<float> positions = client_.ReadNext(position, 12'501);
  EXPECT_NEAR(positions.back() - positions.front(), -0.5, 1e-4);
  for (int look = 0; look < 5; ++look) {
    const double published_s = client_.WaitSeconds(position, 0.05);
    EXPECT_LE(published_s, client_.CurrentTime(0));
  }

  // With the encoder at rest, Escape clears the count for good.
  rig_.Rewrite(RigModule{.inputs = {Dc(0), Dc(0), Dc(0), Dc(0)}});
  EXPECT_TRUE(WaitForReading(Control(meter, "speed"), 0, 0));
  EXPECT_LT(NumberIn(Control(meter, "position")), -0.5);
  QTest::keyClick(&meter, Qt::Key_Escape);
  EXPECT_TRUE(WaitForText(Control(meter, "position"), "0.0000000"));

  Click(Control(meter, "publish_speed"));
  client_.WaitForNoChannel(NameOf("Скорость"));
}

TEST(EncoderAlone, CountsOrdinaryPulsesFromTheFirstStartAndNoNoise) {
  Rig rig({.inputs = {Sum({Square(20, 2.5), Dc(2.5), Noise(0.002, 1)})}});
  Client client;
  RunningDialog<MainDialog> meter;
  EXPECT_TRUE(WaitForReading(Control(meter, "speed"), 0.02, 1e-4));
  rig.Rewrite({.inputs = {Noise(0.002, 1)}});
  EXPECT_TRUE(WaitForReading(Control(meter, "speed"), 0, 0));
  Click(Control(meter, "reset"));
  client.WaitSeconds(0, 1);
  EXPECT_EQ(TextOf(Control(meter, "position")), "0.0000000");
}

TEST_F(Encoder, ObeysAUnitHost) {
  HostedProgram meter("Encoder");
  for (const auto& [code, value] :
       {std::pair(1, 1), {2, 3}, {3, 1}, {10, 1}, {12, 1000}, {13, -1000}, {6, 100}, {9, 1}}) {
    meter.SetParam(code, value);
  }
  EXPECT_TRUE(PublishesSpeed(-1));
  const int speed = client_.WaitForChannel(NameOf("Скорость"));
  EXPECT_EQ(client_.Conversion(speed), "об./с");

  meter.SetParam(5, -3);
  meter.SetParam(6, -5);
  meter.SetParam(4, 1);
  EXPECT_TRUE(PublishesSpeed(-100));
  EXPECT_EQ(client_.Conversion(speed), "мм/с");
  // Once a mark has passed, the next one always comes within 25 pulses.
  EXPECT_TRUE(meter.WaitForValue(-20, 5));
  meter.DropResults();
  for (int result = 0; result < 10; ++result) EXPECT_NEAR(meter.NextResult().at(0), -12.5, 12.5);
}

TEST_F(Encoder, CountsOnWhenAnotherProgramPublishes) {
  RunningDialog<MainDialog> meter;
  ASSERT_TRUE(WaitFor([&] { return NumberIn(Control(meter, "position")) >= 0.2; }));
  const Publisher other("Other", 1000);
  const int listed = client_.WaitForChannel("Other");
  ASSERT_TRUE(WaitFor([&] { return meter.channels().Count() > listed; }));
  client_.WaitSeconds(0, 0.3);
  EXPECT_GE(NumberIn(Control(meter, "position")), 0.2);

  Choose(Control<QComboBox>(meter, "phase_a"), "Other");
  for (const char* readout : {"position", "speed"}) EXPECT_EQ(TextOf(Control(meter, readout)), "*****");

  // What is typed now stays, as no reading comes.
  Click(Control(meter, "auto_threshold"));
  Type(Control(meter, "upper_threshold"), "1.5");
  for (int click = 0; click < 2; ++click) Click(Control(meter, "auto_threshold"));
  EXPECT_EQ(meter.settings().parameters.upper_threshold, 1.5f);
}

TEST_F(Encoder, KnowsNoPositionAfterAGapUntilItIsReset) {
  std::vector<float> pulses(500);
  for (std::size_t k = 0; k < pulses.size(); ++k) pulses[k] = k % 10 < 5 ? -1000 : 1000;
  Publisher source("Source", 1000);
  client_.WaitUntil(client_.WaitForChannel("Source"), source.Append(std::vector(100, -1000.0f)));
  RunningDialog<MainDialog> meter;
  for (const int code : {kSetChannelA, kSetChannelMark}) {
    meter.Edit([&](Settings& s) {
      ApplyCommand({code, 1.0 * client_.WaitForChannel("Source"), {}, {}}, s.parameters);
    });
  }
  Click(Control(meter, "publish_position"));
  const int published = client_.WaitForChannel("Перемещение Source");
  const auto& position = Control(meter, "position");
  source.Append(pulses);
  EXPECT_TRUE(WaitForText(position, "0.050000"));

  source.Skip(100);
  source.Append(std::span(pulses).first(200));
  EXPECT_TRUE(WaitForText(position, "No Data"));
  EXPECT_EQ(NumberIn(Control(meter, "speed")), 0.1);
  EXPECT_THAT(client_.ReadAt(published, 0.8, 200), testing::Each(testing::IsNan()));
  Click(Control(meter, "reset"));
  source.Append(std::span(pulses).first(200));
  EXPECT_TRUE(WaitForText(position, "0.020000"));

  source.Skip(100);
  source.Append(std::span(pulses).first(200));
  EXPECT_TRUE(WaitForText(position, "No Data"));
  Click(Control(meter, "use_mark"));
  source.Append(std::span(pulses).first(200));
  EXPECT_TRUE(WaitForText(position, "0.0010000"));
}

TEST_F(Encoder, CountsNoEdgeTwiceWhenAnInputIsAdded) {
  // A made-up channel, which stops between two whole seconds.
  std::vector<float> pulses(1500);
  for (std::size_t k = 0; k < pulses.size(); ++k) pulses[k] = k % 10 < 5 ? -1000 : 1000;
  Publisher source("Source", 1000);
  client_.WaitUntil(client_.WaitForChannel("Source"), source.Append(std::vector(100, -1000.0f)));
  RunningDialog<MainDialog> meter;
  for (const int code : {kSetChannelA, kSetChannelB}) {
    meter.Edit([&](Settings& s) {
      ApplyCommand({code, 1.0 * client_.WaitForChannel("Source"), {}, {}}, s.parameters);
    });
  }
  source.Append(pulses);
  EXPECT_TRUE(WaitForText(Control(meter, "position"), "0.15000"));

  // As its own phase B it counts forward.
  Click(Control(meter, "use_b"));
  source.Append(std::span(pulses).first(95));
  source.Append(std::vector(105, -1000.0f));
  EXPECT_TRUE(WaitForReading(Control(meter, "speed"), 0, 0));
  EXPECT_EQ(TextOf(Control(meter, "position")), "0.15900");

  // Any block from the panel starts the count afresh, from the last whole second.
  platform::SendMessage(meter.panel().OwnWindow(), platform::CopyData(platform::kNoWindow, 0, "foreign"));
  EXPECT_TRUE(WaitFor([&] { return NumberIn(Control(meter, "position")) < 0.1; }));
}

}  // namespace
}  // namespace qelora::encoder
