#include "generators/common/control/server_port.h"

#include <gtest/gtest.h>

#include <cmath>
#include <csignal>

#include "generators/common/control/output.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/rig.h"
#include "support/suspend.h"
#include "support/wait.h"

namespace qelora::shaker {
namespace {

TEST(ServerPort, ReadsASensorAtTheMomentOfTheDriveAndRefusesNoneThatItHasToldWhenTheClocksDrift) {
  const test::Rig rig(
      {{.serial = 1, .inputs = {test::Dc(0)}, .dac_outputs = 1}, {.serial = 2, .inputs = {test::Ramp()}}});
  dataport::CDataportCtrl data, publisher;
  ASSERT_EQ(data.ConnectDac(0), 0);
  ChannelId echo = 0;
  data.IdChanDac(0, &echo);
  ServerPort port(data, publisher, {.dac_channel = 0, .id = echo});

  constexpr int kSensor = 1;
  const ChannelId id = data.ChannelId(kSensor).value();
  const auto state = server::SharedState::Open();
  const auto drift = [&](int milliseconds) {
    state->ledger().earlier_drifts[0].until_s = data.CurrentTime(kSensor);
    state->ledger().drift_changes = 1;
    state->ledger().drifted_ms[kSensor] = milliseconds;
  };
  const double begin_s = data.CurrentTime(kSensor);
  ASSERT_TRUE(test::WaitFor([&] { return data.CurrentTime(kSensor) > begin_s + 0.5; }));
  std::vector<float> read(2500), sampled(2500);
  const double told_s = port.Time(id).value();
  drift(-500);
  EXPECT_NE(port.Read(id, told_s, read), ReadResult::kRefused);

  drift(500);
  const double end_s = std::floor(10 * data.CurrentTime(kSensor)) / 10;
  EXPECT_TRUE(test::WaitFor([&] { return port.Time(id) >= end_s + 0.5; }));
  EXPECT_NE(port.Read(id, end_s + 0.5, read), ReadResult::kRefused);
  EXPECT_EQ(data.GetData(kSensor, 0, end_s, sampled), 0);
  EXPECT_EQ(read, sampled);
}

TEST(ServerPort, TellsABlockWithMissingSamplesFromOneThatIsRefused) {
  const test::Rig rig(test::RigModule{.serial = 1, .inputs = {test::Dc(0)}, .dac_outputs = 1});
  dataport::CDataportCtrl data;
  ASSERT_EQ(data.ConnectDac(0), 0);
  ChannelId echo = 0;
  data.IdChanDac(0, &echo);
  test::Publisher publisher("first", 1000);
  ServerPort port(data, publisher, {.dac_channel = 0, .id = echo});
  ASSERT_TRUE(test::WaitFor([&] { return port.Rate(port.Published(0)) > 0; }));
  std::vector<float> samples(1000, 1);
  samples[500] = NAN;
  const double end_s = publisher.Append(samples);
  ASSERT_TRUE(test::WaitFor([&] { return port.Time(port.Published(0)) >= end_s; }));
  EXPECT_EQ(port.Read(port.Published(0), end_s, samples), ReadResult::kGap);
  samples.resize(400);
  EXPECT_EQ(port.Read(port.Published(0), end_s, samples), ReadResult::kWhole);
  EXPECT_EQ(port.Read(port.Published(0), end_s + 1, samples), ReadResult::kRefused);
}

TEST(ServerPort, ItsTimeGoesOnWhenTheServersBeginsAnew) {
  const test::Rig rig(test::RigModule{.serial = 1, .inputs = {test::Dc(0)}, .dac_outputs = 1});
  dataport::CDataportCtrl data;
  ASSERT_EQ(data.ConnectDac(0), 0);
  ChannelId echo = 0;
  data.IdChanDac(0, &echo);
  test::Publisher publisher("first", 1000);
  ServerPort port(data, publisher, {.dac_channel = 0, .id = echo});
  const ChannelId sensor = data.ChannelId(0).value();
  test::Client client;
  client.WaitUntil(0, 2);
  const double before_s = port.Time(echo).value();
  client.StartAnew();

  EXPECT_GT(port.Time(echo).value(), before_s);
  EXPECT_GT(port.Origin(), before_s) << "it must look like a restart";
  std::vector<float> block(1000), since_before(100'000);
  EXPECT_EQ(port.Read(sensor, port.Time(sensor).value(), block), ReadResult::kWhole);
  EXPECT_EQ(port.Read(sensor, port.Time(sensor).value(), since_before), ReadResult::kGap);
  EXPECT_EQ(port.Read(sensor, before_s, block), ReadResult::kRefused);
  EXPECT_TRUE(Output::Wipe(port, platform::ClockThroughSleep()).has_value()) << "no block is taken";
  port.Publish(0, port.Time(echo).value(), std::span(block).first(100));
  EXPECT_TRUE(test::WaitFor([&] { return port.Time(port.Published(0)) > before_s; }));
}

TEST(ServerPort, NamesNoTimeByTheRateOfARecordThatIsBeingOpened) {
  const test::Rig rig(test::RigModule{.inputs = {test::Dc(0)}, .dac_outputs = 1});
  dataport::CDataportCtrl data;
  ASSERT_EQ(data.ConnectDac(0), 0);
  ChannelId echo = 0;
  data.IdChanDac(0, &echo);
  ServerPort port(data, data, {.dac_channel = 0, .id = echo});
  ASSERT_TRUE(test::WaitFor([&] { return port.Time(echo).has_value(); }));
  // Its list is still that of the modules.
  const qint64 server = test::ProcessesInHome("acqserver").at(0);
  ASSERT_TRUE(test::Suspend(server));
  data.PointAllInfo().ReaderMode = server::PlaybackMode::kEnter;
  EXPECT_EQ(port.Time(echo), std::nullopt);
  ::kill(static_cast<pid_t>(server), SIGCONT);
}

}  // namespace
}  // namespace qelora::shaker
