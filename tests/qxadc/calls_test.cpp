#include <gmock/gmock.h>

#include <thread>

#include "helpers.h"
#include "qxadc/device_type.h"
#include "support/home.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::qxadc {
namespace {

using testing::ElementsAre;
using testing::Pair;

const QStringList kFourInputs(4, test::Dc(0));

std::vector<std::pair<int, int>> Scan() {
  std::vector<std::pair<int, int>> found;
  for (int type = -1; type <= kTypeCount; ++type) {
    for (int dsp = -1; dsp <= kDspCount; ++dsp) {
      if (QxOpen(type, dsp) == kOk) found.emplace_back(type, dsp);
    }
  }
  return found;
}

CardCommand Exchange(int type, CardCommand command) {
  int size = sizeof command;
  EXPECT_EQ(QxSendCommand(type, 0, &command, &size), kOk);
  EXPECT_EQ(QxReceiveCommand(type, 0, &command, &size), kOk);
  return command;
}

TEST(Calls, WithoutARigThereIsNoModule) {
  EXPECT_THAT(Scan(), testing::IsEmpty());
}

TEST(Calls, AScanFindsTheModulesAndGettersNeedNoOpen) {
  const test::Rig rig({{.inputs = kFourInputs}, {.type = 13, .dac_outputs = 1}, {.serial = 7}});
  EXPECT_EQ(Get(QxGetSerialNumberDSP), 4242);
  EXPECT_EQ(std::pair(Get(AdcGetEnableAdc), Get(AdcGetEnableDac)), std::pair(1, 0));
  EXPECT_EQ(std::pair(Get(AdcGetEnableAdc, 13), Get(AdcGetEnableDac, 13)), std::pair(0, 1));
  EXPECT_EQ(Get(QxGetDataExt).adc_channel_resolution_v[3], 10.0f / 32768);
  char name[10];
  ASSERT_EQ(QxGetNameDevice(kType, 0, name, sizeof name), kOk);
  EXPECT_STREQ(name, "Simulated");
  std::string versions[3];
  ASSERT_EQ(AdcGetVersion(kType, 0, versions, versions + 1, versions + 2), kOk);
  EXPECT_THAT(versions, testing::Each(testing::Ne("")));
  EXPECT_THAT(Scan(), ElementsAre(Pair(13, 0), Pair(15, 0), Pair(15, 1)));

  ASSERT_EQ(AdcStartDac(13, 0), kOk);  // It has no ADC to wait for.
  EXPECT_TRUE(test::WaitFor([] { return Get(QxGetDataExt, 13).dac_position > 0; }));
  EXPECT_EQ(AdcStartDac(kType, 0), kNothingToStart);
}

TEST(Calls, RatesAndGainsFollowFromTheCodesAndMeaninglessCodesChangeNothing) {
  const test::Rig rig({.inputs = kFourInputs, .dac_outputs = 1});
  DeviceInfoBlock block = Get(AdcGetInfo);
  block.adc_rate_code = 20;
  block.dac_rate_code = 240;
  block.gain_code[1] = 2;
  block.adc_channel_mask = 0xFFFFFFFB;
  block.adc_bits = 32;
  ASSERT_EQ(AdcPutInfo(kType, 0, &block), kOk);
  block = Get(QxGetDataExt);
  EXPECT_EQ(std::tuple(+block.adc_rate_hz, +block.dac_rate_hz, +block.gain[1]), std::tuple(50'000, 50'000, 100));
  EXPECT_EQ(std::tuple(+block.adc_channel_mask, +block.adc_channel_count, +block.adc_bits), std::tuple(0b1011u, 3, 16));

  block.adc_rate_code = block.dac_rate_code = 0;
  block.gain_code[1] = 3;
  ASSERT_EQ(AdcPutInfo(kType, 0, &block), kOk);
  EXPECT_EQ(Get(QxGetFreqADC), 50'000);
  EXPECT_EQ(Get(AdcGetModify), block.change_counter);
}

TEST(Calls, EachSettingIsReadBackAndMovesTheCounterOnlyWhenItChanges) {
  const test::Rig rig({.inputs = kFourInputs, .dac_outputs = 2});
  double taken_hz = 0;
  const struct {
    std::function<int()> set;
    std::function<double()> get;
    double value;
  } cases[] = {
      {[&] { return QxSetFreqADC(kType, 0, 49'000, &taken_hz); }, [&] { return taken_hz; }, 50'000},
      {[&] { return QxSetFreqDAC(kType, 0, 200'100, &taken_hz); }, [&] { return taken_hz; }, 200'000},
      {[] { return QxSetInputADC(kType, 0, 2, 0); }, [] { return Get(QxGetInputADC, 2); }, 0},
      {[] { return QxSetInputDiffADC(kType, 0, 2, 1); }, [] { return Get(QxGetInputDiffADC, 2); }, 1},
      {[] { return QxSetOutputDAC(kType, 0, 1, 3); }, [] { return Get(QxGetOutputDAC, 1); }, 1},
      {[] { return QxSetHCPADC(kType, 0, 3, 2); }, [] { return Get(QxGetHCPADC, 3); }, 2},
      {[] { return QxSetHCPADC(kType, 0, 3, 1); }, [] { return Get(QxGetHCPADC, 3); }, 1},
      {[] { return QxSetNextAmplifyADC(kType, 0, 1, 5); }, [] { return Get(QxGetAmplifyADC, 1); }, 100},
      {[] { return QxSetNextAmplifyADC(kType, 0, 1, -5); }, [] { return Get(QxGetAmplifyADC, 1); }, 1},
      {[] { return QxSetNextPreAmplifyADC(kType, 0, 1, 9); }, [] { return Get(QxGetPreAmplifyADC, 1); }, 32},
      {[] { return QxSetEnableExtStartADC(kType, 0, 1); }, [] { return Get(QxGetEnableExtStartADC); }, 1},
      {[] { return QxSetEnableExtStartDAC(kType, 0, 1); }, [] { return Get(QxGetEnableExtStartDAC); }, 1},
      {[] { return QxSetEnableExtFreqADC(kType, 0, 1); }, [] { return Get(QxGetEnableExtFreqADC); }, 1},
      {[] { return QxSetEnableExtFreqDAC(kType, 0, 1); }, [] { return Get(QxGetEnableExtFreqDAC); }, 1},
      {[] { return QxSetExtFreqADC(kType, 0, 8e6); }, [] { return Get(QxGetExtFreqADC); }, 8e6},
      {[] { return QxSetExtFreqDAC(kType, 0, 4e6); }, [] { return Get(QxGetExtFreqDAC); }, 4e6},
      {[] { return QxSetMasterSynchr(kType, 0, 1); }, [] { return Get(QxGetMasterSynchr); }, 1},
      {[] { return AdcStartDac(kType, 0); }, [] { return Get(AdcGetStartDac); }, 1},
      {[] { return AdcStart(kType, 0); }, [] { return Get(AdcGetStart); }, 1},
      {[] { return AdcStopDac(kType, 0); }, [] { return Get(AdcGetStartDac); }, 0},
      {[] { return AdcStop(kType, 0); }, [] { return Get(AdcGetStart); }, 0},
  };
  int done = 0;
  for (const auto& [set, get, value] : cases) {
    SCOPED_TRACE(done);
    EXPECT_EQ(set(), kOk);
    EXPECT_EQ(set(), kOk);
    EXPECT_EQ(get(), value);
    EXPECT_EQ(Get(AdcGetModify), ++done);
  }

  double factor = -1;
  EXPECT_EQ(QxSetInputADC(kType, 0, 4, 1), kBadArgument);
  EXPECT_EQ(QxSetFreqADC(kType, 0, NAN, &taken_hz), kBadArgument);
  EXPECT_EQ(QxGetAttenDAC(kType, 0, 2, &factor), kBadArgument);
  EXPECT_EQ(QxSetAttenDAC(kType, 0, 0, NAN, &factor), kBadArgument);
  EXPECT_EQ(QxSetAttenDAC(kType, 0, 0, 7, &factor), kOk);
  EXPECT_EQ(factor, 1);
  EXPECT_EQ(Get(QxGetListFreqADC, 6), 25'000);
  EXPECT_EQ(Get(QxGetListFreqDAC, 99), 0);
}

TEST(Calls, DigitalPortAndPwmLeaveTheCounterAloneAndConcurrentEditsAllLand) {
  constexpr int kPwmType = kTypeQuenta;
  const test::Rig rig({{.type = kPwmType, .inputs = kFourInputs, .more_keys = R"("digital_input": 4112)"}, {}});
  ASSERT_EQ(Get(QxGetQuantityChannelDigPort, kPwmType), 14);
  {
    std::vector<std::jthread> threads;
    for (int bit = 0; bit < 4; ++bit) {
      threads.emplace_back([bit] {
        for (int round = 0; round <= 100; ++round) {
          (round % 2 == 0 ? QxSetBitDigOutput : QxClrBitDigOutput)(kPwmType, 0, bit);
          EXPECT_EQ(Get(QxGetDigOutput, kPwmType) >> bit & 1, 1 - round % 2);
        }
      });
    }
  }
  EXPECT_EQ(QxSetDigOutEnable(kPwmType, 0, 0x16), kOk);
  EXPECT_EQ(Get(QxGetDigInput, kPwmType), 0x1006);
  EXPECT_EQ(QxSetBitDigOutput(kPwmType, 0, 14), kBadArgument);

  const std::vector<float> regulator(100, 0.5f);
  int count = 100;
  EXPECT_EQ(QxSetFreqPWM(kPwmType, 0, 2, 1000), kOk);
  EXPECT_EQ(QxSetOnDutyPWM(kPwmType, 0, 10, 20, 30, 4, 5), kOk);
  EXPECT_EQ(QxRegulatorPWM(kPwmType, 0, regulator.data(), &count), kOk);
  EXPECT_EQ(QxStartPWM(kPwmType, 0, 1, 0, 1), kOk);
  EXPECT_EQ(QxStopPWM(kPwmType, 0, 0, 1, 1), kOk);
  const DeviceInfoBlock block = Get(QxGetDataExt, kPwmType);
  EXPECT_EQ(std::tuple(block.pwm.period, block.pwm.duty[2], block.pwm.shift[2], count), std::tuple(1000, 30, 5, 16));
  EXPECT_THAT(block.pwm.running, ElementsAre(1, 0, 0));
  EXPECT_EQ(block.change_counter, 0);
  EXPECT_EQ(QxStartPWM(kType, 0, 1, 1, 1), kNotSupported);
  EXPECT_EQ(QxSetHCPADC(kPwmType, 0, 0, 1), kNotSupported);
}

TEST(Calls, AnEditSwitchesNoLineOnThatAnotherCallerHasSwitchedOffMeanwhile) {
  const test::Rig rig({.inputs = kFourInputs});
  EXPECT_EQ(QxSetDigOutput(kType, 0, 0b11), kOk);
  int tries = 0;
  const auto edit = [&](DeviceInfoBlock& block) {
    if (++tries == 1) QxClrBitDigOutput(kType, 0, 1);
    block.gain_code[2] = 1;
  };
  EXPECT_EQ(AdcEditInfo(kType, 0, edit), kOk);
  EXPECT_EQ(std::tuple(Get(QxGetDigOutput), Get(QxGetAmplifyADC, 2), Get(AdcGetModify)), std::tuple(0b01, 10, 1));
  EXPECT_EQ(AdcEditInfo(kType, 0, edit), kOk);
  EXPECT_EQ(Get(AdcGetModify), 1) << "it has changed nothing";
}

TEST(Calls, RawCommandsReachTheClockAndTheSensor) {
  const test::Rig rig({{.more_keys = R"("clock": "block")"},
                       {.type = kTypeKalda, .more_keys = R"("clock": "none")"},
                       {.type = kTypeNerva,
                        .inputs = {test::Dc(0)},
                        .more_keys = R"("sensor": {"name": "Mic", "unit": "Па", "sensitivity": 0.05})"}});
  constexpr std::time_t kTime = 1'000'000'000;
  std::tm calendar = *std::gmtime(&kTime);
  EXPECT_EQ(Exchange(kType, MakeSetClockCommand(calendar)).code, CommandCode::kSetClock);
  calendar = ReadGetClockReply(Exchange(kType, MakeGetClockCommand()));
  EXPECT_NEAR(::timegm(&calendar), kTime, 60);
  EXPECT_NEAR(Get(QxGetDataExt).device_clock_s, kTime, 60);
  EXPECT_EQ(Exchange(kTypeKalda, MakeGetClockCommand()).code, CommandCode::kRefused);

  const SensorSelection selection = ReadDescribeDeviceReply(Exchange(kTypeNerva, MakeDescribeDeviceCommand()));
  EXPECT_EQ(ReadDescribeChannelReply(Exchange(kTypeNerva, MakeDescribeChannelCommand(selection))),
            (SensorChannel{0, "Mic", "\xCF\xE0", 0.05f, 0.001f}));
  EXPECT_EQ(ReadSensorSummary(Get(QxGetInfo, kTypeNerva)).unit, "\xCF\xE0");

  CardCommand reply;
  int size = sizeof reply;
  EXPECT_EQ(QxReceiveCommand(kType, 0, &reply, &size), kNoReply);
}

TEST(Calls, ANetworkModuleTellsItsLink) {
  const test::Rig rig({{}, {.more_keys = R"("number": 67, "network": "ready")"}});
  EXPECT_EQ(QxnetGetReady(kType, 67), kLinkReady);
  EXPECT_EQ(QxnetGetReady(kType, 0), kLinkNotOpen);
  EXPECT_EQ(QxnetGetReady(kType, 131), kLinkNoSuchSlot);
  EXPECT_EQ(QxnetGetReady(kTypeNerva, 0), kLinkNoSuchSlot);
  rig.Rewrite({{}, {.more_keys = R"("number": 67, "network": "lost")"}});
  EXPECT_TRUE(test::WaitFor([] { return QxnetGetReady(kType, 67) == kLinkCommandLost; }));
  EXPECT_EQ(QxOpen(kType, 67), kNotReady);
}

TEST(Calls, AMaskEnablesInputsAndTheGettersDescribeTheConverters) {
  const test::Rig rig(test::RigModule{.inputs = kFourInputs, .dac_outputs = 2});
  ASSERT_EQ(QxSetChannelADC(kType, 0, 0b1010), kOk);
  EXPECT_EQ(Get(QxGetData).adc_channel_mask, 0b1010u);
  EXPECT_EQ(std::pair(Get(QxGetQuantityChannelADC), Get(QxGetNumberInputADC)), std::pair(4, 2));
  EXPECT_EQ(std::pair(Get(QxGetNumberOutputDAC), Get(QxGetBitsDAC)), std::pair(2, 16));
  EXPECT_EQ(Get(QxGetDigitalResolutionADC), 10.0 / 32768);
  double volts = 0;
  EXPECT_EQ(QxGetDigitalResolChanDAC(kType, 0, 1, &volts), kOk);
  EXPECT_FLOAT_EQ(volts, Get(QxGetDigitalResolutionDAC));
  EXPECT_EQ(QxGetDigitalResolChanDAC(kType, 0, 2, &volts), kBadArgument);
}

TEST(Calls, TheSerialPortDeliversEachByteOnceAndMovesNoCounter) {
  QByteArray sent;
  for (int number = 0; sent.size() < 6000; ++number) sent += QByteArray::number(number);
  const QString keys = R"("gps": {"baud": 921600, "file": "%1"})";
  const test::Rig rig(
      {{.inputs = kFourInputs, .more_keys = keys.arg(test::WriteFile(test::ScratchPath("gps"), sent))}, {.serial = 7}});
  const int counter = Get(AdcGetModify);
  std::uint8_t bytes[4096];
  int count = sizeof bytes;
  EXPECT_EQ(QxReadBufUART(kType, 0, bytes, &count), kNotReady);
  EXPECT_EQ(QxStartBufReadingUART(kType, 1), kNotSupported);
  ASSERT_EQ(QxSetConfigUART(kType, 0, 921600, 1, 0), kOk);
  ASSERT_EQ(QxStartBufReadingUART(kType, 0), kOk);
  QByteArray received;
  EXPECT_TRUE(test::WaitFor([&] {
    count = 700;
    EXPECT_EQ(QxReadBufUART(kType, 0, bytes, &count), kOk);
    EXPECT_LE(count, 700);
    return received.append(reinterpret_cast<const char*>(bytes), count).size() >= sent.size();
  }));
  EXPECT_EQ(received, sent);
  EXPECT_EQ(QxStopBufReadingUART(kType, 0), kOk);
  EXPECT_EQ(Get(AdcGetModify), counter);
}

}  // namespace
}  // namespace qelora::qxadc
