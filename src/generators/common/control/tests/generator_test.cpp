#include "generators/common/control/generator.h"

#include <gtest/gtest.h>

#include <thread>

#include "qxadc/qxadc.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/rig.h"
#include "support/stopped_holder.h"
#include "support/wait.h"

namespace qelora::shaker {
namespace {

TEST(Generator, LeavesAloneAModuleThatHasTakenTheNumberOfItsOwn) {
  const auto shaker = [](int serial) {
    return test::RigModule{.serial = serial, .inputs = {test::Dc(0)}, .dac_outputs = 1, .dac_rate_hz = 50'000};
  };
  const test::Rig rig(shaker(1));
  test::Client client;
  client.WaitForChannel("Sig_1_1");
  dataport::CDataportCtrl port;
  ASSERT_EQ(port.ConnectDac(-1), 0);
  Generator generator(port);
  generator.Take(generator.List().at(0));
  client.Stop();  // The server keeps its list meanwhile.
  rig.Rewrite(shaker(2));
  ASSERT_TRUE(test::WaitFor([] {
    int serial = 0;
    return qxadc::QxGetSerialNumberDSP(15, 0, &serial) == qxadc::kOk && serial == 2;
  }));
  EXPECT_NE(port.SetAttenuation(0, 0.25), 0);
  double factor = 0;
  EXPECT_EQ(qxadc::QxGetAttenDAC(15, 0, 0, &factor), qxadc::kOk);
  EXPECT_EQ(factor, 1);
  EXPECT_EQ(generator.SetOutputRate(kOutputRateHz), Generator::RateChange::kFailed);
  double rate_hz = 0;
  EXPECT_EQ(qxadc::QxGetFreqDAC(15, 0, &rate_hz), qxadc::kOk);
  EXPECT_EQ(rate_hz, 50'000);
  client.Start();
}

TEST(Generator, ARecordThatIsOpenedWhileARateIsBeingSetIsNoFaultOfTheModule) {
  const test::Rig rig({.rate_hz = 50'000, .inputs = {test::Dc(0)}, .dac_outputs = 1});
  test::Client client;
  dataport::CDataportCtrl port;
  ASSERT_EQ(port.ConnectDac(-1), 0);
  Generator generator(port);
  generator.Take(generator.List().at(0));
  client.Stop();  // The server keeps its list meanwhile, and with that the old rate.
  const std::jthread record([&] {
    double rate_hz = 0;
    while (qxadc::QxGetFreqADC(15, 0, &rate_hz) == qxadc::kOk && rate_hz != kInputRateHz) std::this_thread::yield();
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kEnter;
  });
  EXPECT_EQ(generator.SetInputRate(kInputRateHz), Generator::RateChange::kNotNeeded);
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLive;
  client.Start();
}

TEST(Generator, HoldsNoOutputThatTheServerRefuses) {
  const test::Rig rig({.inputs = {test::Dc(0)}, .dac_outputs = 1});
  dataport::CDataportCtrl port;
  ASSERT_EQ(port.ConnectDac(-1), 0);
  Generator generator(port);
  const GENERATORINFO output = generator.List().at(0);
  const auto state = server::SharedState::Open();
  {
    const test::StoppedHolder stopped_program(state->ledger().table_mutex);
    generator.Take(output);
    EXPECT_FALSE(generator.Held().has_value());
  }
  generator.Take(output);
  EXPECT_TRUE(generator.Held().has_value());
}

}  // namespace
}  // namespace qelora::shaker
