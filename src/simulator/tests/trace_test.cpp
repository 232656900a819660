#include "support/trace.h"

#include <gmock/gmock.h>

#include <QFile>
#include <QFileInfo>

#include "desk.h"
#include "simulator/trace_writer.h"
#include "support/journal.h"
#include "support/wait.h"

namespace qelora::simulator {
namespace {

using namespace std::chrono_literals;
using qxadc::Side;

TEST(Trace, HoldsTheTrueVoltagesOfEveryRunAndEachChangeOfThePort) {
  const std::vector<float> played{0.1f, -20, 1e-9f};
  test::WriteSamples("played", played);
  const test::RigModule description{.type = 6,  // Its output is 29 frames late.
                                    .inputs = {test::File("played", true), test::File("played")},
                                    .dac_outputs = 2,
                                    .trace = test::ScratchPath("trace")};
  test::WriteFile(description.trace + ".in", "of an earlier life");
  {
    Desk desk(description);
    desk.Set([](qxadc::DeviceInfoBlock& block) {
      block.adc_channel_mask = block.dac_channel_mask = 0b10;
      block.gain_code[1] = 1;
    });
    desk.module.Start(Side::kAdc);
    desk.Run(10ms);
    desk.module.Stop(Side::kAdc);
    desk.Run(10ms);
    desk.module.WriteDigitalPort(0b101, 0b110);
    desk.module.WriteDigitalPort(0b100, 0b110);
    std::ranges::fill(desk.Ring(Side::kDac), 8192);
    desk.StartBoth();
    qxadc::DeviceInfoBlock block = desk.Run(10ms);
    block.attenuation[1] = 0.5;
    desk.module.PutData(block);
    desk.SetPwm({250, 500, 2000}, {1, 0, 1});
    desk.module.Stop(Side::kDac);
    desk.Run(40ms);
  }

  const test::Trace trace(description);
  using testing::FieldsAre;
  EXPECT_THAT(trace.Runs(), testing::ElementsAre(FieldsAre(0, 0, 25'000, 100'000, 0.25),
                                                 FieldsAre(250, 1000, 25'000, 100'000, 0.27)));
  EXPECT_THAT(trace.PortChanges(), testing::ElementsAre(FieldsAre(0.27, 0b100, testing::ElementsAre(0, 0, 0)),
                                                        FieldsAre(0.28, 0b100, testing::ElementsAre(0.25, 0, 1))));
  const std::vector<float> looped = trace.Input(0).volts;
  const std::vector<float> once = trace.Input(1).volts;
  ASSERT_EQ(looped.size(), 1250u);
  for (int n = 0; n < 1250; ++n) {
    ASSERT_EQ(looped[n], played[n % 3]) << n;
    ASSERT_EQ(once[n], n < 3 ? played[n] : 0) << n;
  }
  EXPECT_EQ(trace.Output(0).Peak(), 0);
  const std::vector<float> output = trace.OutputBetween(1, 0.249995, 0.319995).volts;
  ASSERT_EQ(output.size(), 7000u);
  for (int n = 0; n < 7000; ++n) ASSERT_EQ(output[n], n < 2029 || n >= 5029 ? 0 : n < 3000 ? 2.5f : 1.25f) << n;
}

TEST(Trace, FollowsADacThatHasNoAdc) {
  const test::RigModule description{.dac_outputs = 1, .trace = test::ScratchPath("trace")};
  Desk desk(description);
  std::ranges::fill(desk.Ring(Side::kDac), -8192);
  desk.module.Start(Side::kDac);
  desk.Run(11ms);
  EXPECT_THAT(test::Trace(description).OutputBetween(0, 0.25, 0.26).volts,
              testing::AllOf(testing::Not(testing::IsEmpty()), testing::Each(-2.5f)));
}

TEST(Trace, EndsWithOneJournalLineOnAFullDiskAndLeavesTheSamplesAlone) {
  const QString path = test::ScratchPath("trace");
  ASSERT_TRUE(QFile::link("/dev/full", path + ".in"));
  {
    Desk desk({.inputs = {test::Ramp()}, .trace = path});
    desk.module.Start(Side::kAdc);
    desk.Run(100ms);
    ASSERT_TRUE(test::WaitFor([&] { return test::CountInJournal(path) > 0; }));
    EXPECT_EQ(desk.Run(100ms).adc_position, 5000);
    for (int n = 0; n < 5000; ++n) ASSERT_EQ(desk.Ring(Side::kAdc)[n], n);
  }
  EXPECT_EQ(test::CountInJournal(path), 1);
}

TEST(Trace, EndsRatherThanLeaveAGapWhenItFallsBehind) {
  const QString path = test::ScratchPath("trace");
  const std::vector<float> volts(251);
  {
    TraceWriter writer(path, 1000);
    for (const qint64 bytes : {400, 800, 1200}) {
      writer.AddInputs(std::span(volts).first(100), 100);
      ASSERT_TRUE(test::WaitFor([&] { return QFileInfo(path + ".in").size() == bytes; }));
    }
    writer.AddInputs(volts, 251);
    writer.AddInputs(std::span(volts).first(1), 1);
  }
  EXPECT_EQ(QFileInfo(path + ".in").size(), 1200);
  EXPECT_EQ(test::CountInJournal(path), 1);
}

}  // namespace
}  // namespace qelora::simulator
