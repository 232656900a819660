#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <stdexcept>

#include "measurements/psucontrol/remote.h"
#include "measurements/psucontrol/tests/simulated_supply.h"
#include "support/wait.h"

namespace qelora::psucontrol {
namespace {

using test::WaitFor;

TEST(Status, IsDecodedBitByBit) {
  // Regulation 1 and 2, tracking, digital supply, outputs, bits 7 and 8, sound, bit 10.
  const std::pair<unsigned, std::vector<float>> cases[] = {
      {584, {0, 0, 1, 0, 1, 0, 0, 1, 0}},   {2114, {0, 1, 0, 0, 1, 0, 0, 0, 0}},  {0x0BD, {1, 0, 2, 1, 0, 1, 0, 0, 0}},
      {0x110, {0, 0, 0, 2, 0, 0, 1, 0, 0}}, {0x424, {0, 0, 1, 0, 0, 0, 0, 0, 1}},
  };
  for (const auto& [word, fields] : cases) {
    Snapshot snapshot{.state = {.tracking = 1}};
    DecodeStatus(word, snapshot.state);
    const std::vector<float> report = ReportOf(snapshot);
    EXPECT_EQ(std::vector(report.begin() + 4, report.end() - 4), fields) << word;
  }
}

/// Throws when the port does not open.
std::unique_ptr<platform::SerialLine> OpenLine() {
  auto line = platform::SerialLine::Open(platform::ListSerialPorts()[0], kBaud);
  if (!line) throw std::runtime_error("the supply's port does not open");
  return line;
}

class Device : public testing::Test {
 protected:
  static constexpr PsuState kRunning{
      .tracking = 1, .digital_supply = DigitalSupply::k3V3, .outputs = 1, .limits = {4, -12.5, 1, 0.25}};

  SimulatedSupply supply_{"COM1"};
  std::unique_ptr<platform::SerialLine> line_ = OpenLine();
  PsuDevice device_{*line_};
};

TEST_F(Device, SendsTheLimitsBeforeItSwitchesOnAndThenPolls) {
  device_.ApplyState(kRunning);
  EXPECT_TRUE(device_.PollReadings());
  EXPECT_EQ(supply_.Received().join('|').toStdString(),
            "TRACK1|VDD3|BEEP0|VSET1 4.000|VSET2 12.500|ISET1 1.000|ISET2 0.250|OUT1|STATUS|"
            "IOUT1 |IOUT2 |VOUT1 |VOUT2 |STATUS|STATUS");
  EXPECT_EQ(device_.Known().readings, (Values{4, -12.5, 0.4f, 0.125}));
  EXPECT_TRUE(device_.Known().is_complete);
}

TEST_F(Device, StaysOffUntilEveryLimitIsAcknowledged) {
  supply_.Answer("ISET1", "ERROR\r\n");
  device_.ApplyState(kRunning);
  EXPECT_FALSE(device_.SetOutputs(true));
  EXPECT_FALSE(supply_.Changes().contains("OUT1"));
  EXPECT_EQ(device_.Known().state.limits, (Values{4, -12.5, 0, 0.25}));
  EXPECT_FALSE(device_.Known().is_complete);

  supply_.BehaveAgain();
  EXPECT_TRUE(device_.SetOutputs(true));
  EXPECT_EQ(supply_.Changes().last(2), (QStringList{"ISET1 1.000", "OUT1"}));
  EXPECT_TRUE(device_.Known().is_complete);
}

TEST_F(Device, RepeatsTheLimitsToASupplyThatHadItsPowerCut) {
  device_.SetLimits(kRunning.limits);
  supply_.Answer("IOUT1", "");
  device_.PollReadings();
  supply_.BehaveAgain();
  EXPECT_TRUE(device_.PollReadings());
  EXPECT_TRUE(device_.SetOutputs(true));
  EXPECT_EQ(supply_.Changes().mid(4).join('|').toStdString(), "VSET1 4.000|VSET2 12.500|ISET1 1.000|ISET2 0.250|OUT1");
}

TEST_F(Device, KeepsLimitsToTheirRanges) {
  device_.SetLimits({1e30, -33, 3.1, -1});
  device_.SetLimits({-5, 12, INFINITY, NAN});
  device_.SetLimit(kVoltage2, NAN);
  EXPECT_EQ(supply_.Changes().join('|').toStdString(),
            "VSET1 32.000|VSET2 32.000|ISET1 3.000|ISET2 0.000|VSET1 0.000|VSET2 0.000|ISET1 3.000|ISET2 0.000|"
            "VSET2 0.000");
}

TEST_F(Device, IgnoresAnswersThatDoNotCount) {
  device_.ApplyState(kRunning);
  device_.PollReadings();
  const std::vector<float> before = ReportOf(device_.Known());
  supply_.Answer("VOUT1", "09.000\r\n");
  supply_.Answer("VOUT2", "\r\nOK\r\n");
  supply_.Answer("STATUS", "512OK\r\n");
  supply_.Answer("BEEP", "ERROR\r\n");
  supply_.Answer("MODEL", "LPS-2\r\n");
  EXPECT_FALSE(device_.PollReadings());
  EXPECT_FALSE(device_.SetBeep(true));
  EXPECT_EQ(ReportOf(device_.Known()), before);
  EXPECT_FALSE(PsuLink(*line_).CheckModel());
}

TEST(Link, ReadsAnAnswerThatGoesOnAfterItsOk) {
  const test::SerialPeer supply("COM1", [rest = QByteArray()](const QByteArray& received) mutable {
    if (received.isEmpty()) return std::exchange(rest, {});
    rest = "LPS-3\r\n";
    return QByteArray("OK\r\n");
  });
  const auto line = OpenLine();
  // A loaded machine may put a longer pause between the two pieces, which rightly ends the answer.
  EXPECT_TRUE(WaitFor([&] { return PsuLink(*line).CheckModel() == "LPS-3"; }));
}

TEST(Worker, DropsACommandThatASilentSupplyKeptWaiting) {
  SimulatedSupply supply("COM1");
  std::atomic<bool> found = false;
  Worker worker({.on_found = [&](const auto& model) { found = model.has_value(); }, .on_update = [](const auto&) {}},
                std::chrono::milliseconds(0));
  ASSERT_TRUE(WaitFor([&] { return found.load(); }));

  supply.Answer("", "");
  const qsizetype before_silence = supply.Received().size();
  ASSERT_TRUE(WaitFor([&] { return supply.Received().size() > before_silence; }));
  worker.Submit([](PsuDevice& device) { return device.SetOutputs(true); });
  supply.BehaveAgain();
  ASSERT_TRUE(WaitFor([&] { return supply.Received().size() > before_silence + 12; }));

  // One given just before the end still goes out.
  worker.Submit([](PsuDevice& device) { return device.SetBeep(false); });
  EXPECT_EQ(worker.Finish().state.beep, 0);
  EXPECT_FALSE(supply.Changes().contains("OUT1"));
}

}  // namespace
}  // namespace qelora::psucontrol
