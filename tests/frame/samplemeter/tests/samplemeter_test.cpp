#include "samplemeter/main_dialog.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"

namespace qelora::samplemeter {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(samplemeter, .settings_file = "sample01.cfg", .block_size = 616, .copy_data_code = 3,
                           .family = frame::Family::kFrame, .probe = {612, 1});

class Samplemeter : public testing::Test {
  Rig rig_{RigModule{.inputs = {Sine(100, 1), Square(50, 2)}}};
};

TEST_F(Samplemeter, ShowsTheRmsOfTheChosenChannel) {
  RunningDialog<MainDialog> meter;
  EXPECT_TRUE(WaitForText(Control(meter, "value"), "707.1"));

  Choose(Control<QComboBox>(meter, "channel"), 1);
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 2000, 0.5));
  EXPECT_EQ(meter.windowTitle(), "Вольтметр СКЗ - " + meter.port().Commentary(1));
}

TEST_F(Samplemeter, ObeysAUnitHost) {
  HostedProgram meter("samplemeter");
  meter.SetParam(0, 1);
  EXPECT_TRUE(meter.WaitForValue(2000, 0.5));
  meter.SetParam(0, -5);
  EXPECT_TRUE(meter.WaitForValue(707.1, 0.1));
}

}  // namespace
}  // namespace qelora::samplemeter
