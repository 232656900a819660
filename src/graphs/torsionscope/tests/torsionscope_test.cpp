
#include "graphs/torsionscope/main_dialog.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"

namespace qelora::torsionscope {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(torsionscope, .settings_file = "tsc01.cfg", .block_size = 1068, .copy_data_code = 1,
                           .family = frame::Family::kOlder, .probe = {608, 360}, .fitted = {660, 8});

TEST(FormatValue, GivesSmallAndNegativeValuesMoreDecimals) {
  const std::pair<double, const char*> cases[] = {
      {20'000, "  20000"}, {500, " 500.00"}, {3.173, " 3.1730"}, {0.05, "0.050000"}, {-500, "-500.0000000"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(FormatValue(value).toStdString(), text);
}

class Torsionscope : public testing::Test {
 protected:
  QString NameOf(const QString& quantity) { return quantity + " " + client_.Commentary(0); }
  bool PublishesSpeed(double expected) { return client_.WaitForLevel(NameOf("Скорость"), 25'000, expected, 0.0095); }

  /// Phase A, a phase B that lags, one that leads, and a zero mark.
  Rig rig_{RigModule{.inputs = {Sine(317.3, 1), Sine(317.3, 1, -90), Sine(317.3, 1, 90), Square(4, 1)}}};
  Client client_;
};

TEST_F(Torsionscope, PublishesEverySampleOfTheMotion) {
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(meter.windowTitle(), "torsionscope - " + client_.Commentary(0));
  EXPECT_EQ(TextOf(Control(meter, "unit")), "");
  Type(Control(meter, "resolution"), "100");
  for (const char* name : {"use_b", "publish_speed", "publish_position"}) Click(Control(meter, name));
  Choose(Control<QComboBox>(meter, "phase_b"), 1);
  ASSERT_TRUE(PublishesSpeed(3.173));

  for (const float speed : client_.ReadNext(client_.WaitForChannel(NameOf("Скорость")), 25'000)) {
    ASSERT_NEAR(speed, 3.173, 0.003 * 3.173);
  }
  const std::vector<float> positions = client_.ReadNext(client_.WaitForChannel(NameOf("Перемещение")), 25'001);
  EXPECT_NEAR(positions.back() - positions.front(), 3.173, 0.001);
  for (std::size_t i = 1; i < positions.size(); ++i) ASSERT_GE(positions[i], positions[i - 1]) << i;

  Choose(Control<QComboBox>(meter, "phase_b"), 2);
  EXPECT_TRUE(PublishesSpeed(-3.173));
  EXPECT_LT(NumberIn(Control(meter, "position")), -3);
  EXPECT_TRUE(WaitForReading(Control(meter, "speed"), 3.173, 0.003));
}

TEST_F(Torsionscope, ObeysAUnitHost) {
  HostedProgram meter("torsionscope");
  for (const auto& [code, value] :
       {std::pair(1, 1), {2, 3}, {3, 1}, {10, 1}, {12, 1000}, {13, -1000}, {6, 100}, {9, 1}}) {
    meter.SetParam(code, value);
  }
  EXPECT_TRUE(PublishesSpeed(-3.173));
  EXPECT_EQ(client_.Conversion(client_.WaitForChannel(NameOf("Скорость"))), "об./с");

  // A zero mark comes every 0.79 units.
  meter.DropResults();
  meter.SetParam(4, 1);
  EXPECT_TRUE(meter.WaitForValue(-0.4, 0.41));
  for (int result = 0; result < 10; ++result) EXPECT_NEAR(meter.NextResult().at(0), -0.4, 0.41);
}

}  // namespace
}  // namespace qelora::torsionscope
