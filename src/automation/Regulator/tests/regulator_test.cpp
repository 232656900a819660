#include <QClipboard>
#include <QDir>
#include <QMessageBox>
#include <QTest>
#include <QThread>
#include <cmath>
#include <csignal>
#include <thread>

#include "automation/Regulator/main_dialog.h"
#include "automation/Regulator/parameters_dialog.h"
#include "dsp/statistics.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/listed_module.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/desktop.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/remote/remote_window.h"
#include "support/suspend.h"
#include "support/trace.h"
#include "support/wait.h"
#include "support/wire.h"

namespace qelora::regulator {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(Regulator, .settings_file = "regul1.cfg", .block_size = 852, .copy_data_code = 1,
                           .family = frame::Family::kOlder, .probe = {716, 1});

enum Command {
  kInput = 0,
  kOutput = 1,
  kDigital = 2,
  kInvert = 3,
  kPid = 4,
  kUseP = 5,
  kUseI = 6,
  kKp = 8,
  kKi = 9,
  kTk = 11,
  kSine = 12,
  kPwm = 13,
  kHold = 16,
  kSetValue = 17,
  kOutMax = 19,
  kTolerance = 21,
  kDutyMax = 22,
  kProfile = 24,
  kOff = 127,
  kOn = 255,
};
using Commands = std::initializer_list<std::pair<Command, double>>;
enum Input { kBehindDac, kBehindLine, kBehindPwm, kGround };

/// A module with a plant behind each kind of output, and the program under a unit host.
struct Bench {
  explicit Bench(double dac_rate_hz = 100'000)
      : module{.type = 6,
               .inputs = {Loop(0, 0.5, 0, {Lag(2)}), LineLoop(3, 2, 0, {Lag(2)}), PwmLoop(1, 1.65, 0, {Lag(2)}), Dc(0)},
               .dac_outputs = 2,
               .dac_rate_hz = dac_rate_hz,
               .trace = ScratchPath("trace")} {
    // On a busy machine that takes longer than a test then waits for an output.
    if (program.NextResult().empty()) throw std::runtime_error("the program gives no results");
  }

  void Send(Commands commands) {
    for (const auto& [code, value] : commands) program.SetParam(code, value);
  }
  /// The index of a published channel shifts when the program takes a DAC output or gives it back.
  void SetInput(int channel_id) const {
    Panel panel;
    ASSERT_TRUE(panel.Attach(program.ProcessId()));
    ASSERT_TRUE(panel.Edit<Settings>([=](Settings& s) { s.input_channel_id = channel_id; }));
  }
  bool WaitForPort(std::uint32_t lines, double pwm = 0) {
    return WaitFor([&] {
      const std::vector<PortChange> changes = trace.PortChanges();
      return !changes.empty() && changes.back().lines == lines && changes.back().pwm == std::array{0.0, pwm, 0.0};
    });
  }
  /// When the output first came to that level, from now on.
  double WaitForVolts(int output, float volts) {
    const double from_s = TraceClock();
    for (double start_s = from_s; start_s < from_s + 30; start_s += 0.2) {
      const TracedSignal signal = trace.OutputBetween(output, start_s, start_s + 0.2);
      const auto found = std::ranges::find_if(signal.volts, [&](float v) { return std::abs(v - volts) < 0.01; });
      if (found != signal.volts.end()) return signal.ClockOf(found - signal.volts.begin());
    }
    throw std::runtime_error("the output never comes to its level");
  }

  const RigModule module;
  const Rig rig{module};
  const Trace trace{module};
  HostedProgram program{"Regulator"};
};

/// A published channel "Sensor" that stays so far behind the first input, and up to a sample more.
struct Sensor {
  Sensor(Client& client, float rate_hz, double first_late_s) : channel("Sensor", rate_hz), late_s(first_late_s) {
    feed.callOnTimeout([=, this, &client] {
      const auto count = static_cast<int>((client.CurrentTime(0) - late_s - written_s) * rate_hz);
      if (count > 0) written_s = channel.Append(std::vector<float>(count, reading));
    });
    feed.start(50);
  }

  Publisher channel;
  double late_s;
  float reading = 0;
  double written_s = 0;
  QTimer feed;
};

class PidLoop : public testing::TestWithParam<std::pair<double, Input>> {};

TEST_P(PidLoop, SettlesWithoutOvershootAlsoWhenTheProgramIsHeldUpNowAndThen) {
  const auto [dac_rate_hz, input] = GetParam();
  Bench bench(dac_rate_hz);
  if (input == kBehindPwm) bench.Send({{kDigital, 1}, {kPwm, 1}, {kOutput, 1}});
  bench.Send({{kInput, input}, {kPid, 1}, {kUseP, 1}, {kUseI, 1}, {kKp, 0.7}, {kKi, 0.1}, {kSetValue, 1000}, {kOn, 0}});
  ASSERT_TRUE(bench.program.WaitForValue(25, 20));
  const double start_s = TraceClock();
  for (const double after_s : {10, 15}) {
    ASSERT_TRUE(WaitFor([&] { return TraceClock() > start_s + after_s; }));
    ASSERT_TRUE(Suspend(bench.program.ProcessId()));
    QThread::msleep(450);
    kill(bench.program.ProcessId(), SIGCONT);
  }
  EXPECT_LT(bench.trace.InputBetween(input, start_s, start_s + 30).Peak(), 1.02);
  EXPECT_NEAR(dsp::Mean(bench.trace.InputBetween(input, start_s + 29, start_s + 30).volts), 1, 0.005);
  if (input == kBehindPwm) return;
  const auto output = dsp::MinMax(bench.trace.OutputBetween(0, start_s + 29, start_s + 30).volts);
  EXPECT_NEAR(output.min, 2, 0.01);
  EXPECT_NEAR(output.max, 2, 0.01);
}

INSTANTIATE_TEST_SUITE_P(Regulator, PidLoop,
                         testing::Values(std::pair(100e3, kBehindDac), std::pair(200e3, kBehindDac),
                                         std::pair(100e3, kBehindPwm)));

TEST(Regulator, ARelayOnALineKeepsTheInputSwingingAroundTheSetValue) {
  Bench bench;
  bench.Send({{kDigital, 1}, {kOutput, 3}, {kInput, kBehindLine}, {kSetValue, 1000}, {kTolerance, 20}, {kOn, 0}});
  ASSERT_TRUE(bench.program.WaitForValue(1000, 100));
  const double start_s = TraceClock() + 2;
  const std::vector<float> input = bench.trace.InputBetween(kBehindLine, start_s, start_s + 6).volts;
  EXPECT_NEAR(dsp::Mean(input), 1, 0.1);
  EXPECT_NEAR(dsp::MinMax(input).min, 0.75, 0.2);
  EXPECT_NEAR(dsp::MinMax(input).max, 1.25, 0.2);
}

enum class Ending {
  kSwitchedOff,
  kClose,
  kSigterm,
  kKilled,
  kServerLost,
  kHostStopped,
  kOtherOutput,
  kNewSensitivity,
  kNan,
  kInputGone,
  kInputStalls,
  kNewUnit,
};
class DigitalOutput : public testing::TestWithParam<std::tuple<bool, Ending>> {};

TEST_P(DigitalOutput, IsOffAfterEveryEnd) {
  const auto [is_pwm, ending] = GetParam();
  Bench bench;
  Client client;
  const bool uses_sensor = ending >= Ending::kNan;
  // It could not go on without the server.
  auto sensor = uses_sensor ? std::make_unique<Sensor>(client, 100, 0) : nullptr;
  const Publisher successor("Successor", 100);
  bench.SetInput(client.ChannelId(uses_sensor ? client.WaitForChannel("Sensor") : kGround).value());
  bench.Send({{kDigital, 1}, {kPwm, is_pwm}, {kOutput, 1}, {kDutyMax, 40}, {kSetValue, 1000}, {kOn, 0}});
  const auto wait_until_on = [&, pwm = is_pwm] { return pwm ? bench.WaitForPort(0, 0.4) : bench.WaitForPort(0b10); };
  ASSERT_TRUE(wait_until_on());

  switch (ending) {
    case Ending::kSwitchedOff:
      bench.Send({{kOff, 0}});
      break;
    case Ending::kClose:
      bench.program.Stop();
      break;
    case Ending::kSigterm:
      kill(bench.program.ProcessId(), SIGTERM);
      break;
    case Ending::kKilled:
      kill(bench.program.ProcessId(), SIGKILL);
      break;
    case Ending::kServerLost:
      for (const qint64 server : ProcessesInHome("acqserver")) kill(server, SIGKILL);
      break;
    case Ending::kHostStopped: {
      const qint64 host = ProcessesInHome("qxhost").value(0);
      const QScopeGuard go_on([=] { kill(host, SIGCONT); });
      ASSERT_TRUE(Suspend(host));
      bench.program.Stop();
      QThread::sleep(2);
      break;
    }
    case Ending::kOtherOutput:
      bench.Send({{kPwm, 0}, {kOutput, 2}});
      break;
    case Ending::kNewSensitivity:
      SaveSensors(4, client.Conversion(kGround), 0.1, 0, bench.module.type);  // This type tells no serial number.
      break;
    case Ending::kNan:
      sensor->reading = NAN;
      break;
    case Ending::kInputGone:
      sensor.reset();
      break;
    case Ending::kInputStalls:
      sensor->feed.stop();
      break;
    case Ending::kNewUnit:
      ASSERT_EQ(sensor->channel.VrtChnInfo(0, "Sensor", "V", 100, 10, 0.001f, 0.001f), 0);
      break;
  }
  ASSERT_TRUE(bench.WaitForPort(ending == Ending::kOtherOutput ? 0b100 : 0));
  if (ending < Ending::kNan || ending == Ending::kInputGone) return;
  if (ending != Ending::kNan) {
    const double off_s = TraceClock();
    ASSERT_TRUE(WaitFor([&] { return ending != Ending::kInputStalls || TraceClock() > off_s + 4; }));
    sensor->feed.start();
    client.WaitSeconds(client.WaitForChannel("Sensor"), 1);
    EXPECT_TRUE(bench.WaitForPort(0)) << "only the user switches on again";
    EXPECT_TRUE(WaitFor([] { return CountInJournal("Регулирование выключено") == 1; }));
    bench.Send({{kOn, 0}});
  }
  sensor->reading = 0;
  EXPECT_TRUE(wait_until_on());
}

INSTANTIATE_TEST_SUITE_P(Regulator, DigitalOutput,
                         testing::Combine(testing::Bool(),
                                          testing::Values(Ending::kSwitchedOff, Ending::kClose, Ending::kSigterm,
                                                          Ending::kKilled, Ending::kServerLost, Ending::kHostStopped,
                                                          Ending::kOtherOutput, Ending::kNewSensitivity, Ending::kNan,
                                                          Ending::kInputGone, Ending::kInputStalls, Ending::kNewUnit)));

class StoppedHost : public testing::TestWithParam<bool> {};

TEST_P(StoppedHost, HoldsUpNeitherTheWindowNorTheOffThatIsOwed) {
  const bool is_pwm = GetParam();
  const RigModule module{.type = 6, .inputs = {Dc(0)}, .dac_outputs = 1, .trace = ScratchPath("trace")};
  const Rig rig(module);
  const auto wait_for_port = [&](std::uint32_t lines, bool is_running) {
    return WaitFor([&] {
      const std::vector<PortChange> changes = Trace(module).PortChanges();
      return !changes.empty() && changes.back().lines == lines && (changes.back().pwm[1] > 0) == is_running;
    });
  };
  Client client;
  auto sensor = std::make_unique<Sensor>(client, 100, 0);
  RunningDialog<MainDialog> window;
  window.Edit([&](Settings& s) {
    s.input_channel_id = client.ChannelId(client.WaitForChannel("Sensor")).value();
    s.output_digital = s.output_channel = 1;
    s.pwm = is_pwm;
    s.set_value = 1000;
  });
  auto& button = Control<QPushButton>(window, "regulate");
  Click(button);
  ASSERT_TRUE(wait_for_port(is_pwm ? 0 : 0b10, is_pwm));

  const qint64 host = ProcessesInHome("qxhost").value(0);
  const QScopeGuard go_on([=] { kill(host, SIGCONT); });
  ASSERT_TRUE(Suspend(host));
  const auto stopped_at = std::chrono::steady_clock::now();
  sensor.reset();
  EXPECT_TRUE(WaitForText(Control(window, "measured"), "No Data"));
  EXPECT_TRUE(WaitFor([&] { return window.windowTitle() == "Регулятор - Sensor (отключен)"; }));
  Click(button);
  EXPECT_EQ(TextOf(button), "Включить");
  window.Edit([](Settings& s) { s.output_channel = 2; });
  EXPECT_LT(std::chrono::steady_clock::now() - stopped_at, std::chrono::seconds(10));
  kill(host, SIGCONT);
  EXPECT_TRUE(wait_for_port(0, false));
}

INSTANTIATE_TEST_SUITE_P(Regulator, StoppedHost, testing::Bool());

TEST(Regulator, ItsPwmChannelKeepsItsShareWhenAnotherProgramChangesTheModulesFrequency) {
  Bench bench;
  bench.Send({{kInput, kGround}, {kDigital, 1}, {kPwm, 1}, {kOutput, 1}, {kDutyMax, 40}, {kSetValue, 1000}, {kOn, 0}});
  ASSERT_TRUE(bench.WaitForPort(0, 0.4));
  Client other;
  ASSERT_EQ(other.SetFreqPWM(0, 48, 100), 0);
  // For a moment only, if the program's next step comes at once.
  ASSERT_TRUE(WaitFor([&] {
    return std::ranges::any_of(bench.trace.PortChanges(), [](const PortChange& change) { return change.pwm[1] == 1; });
  }));
  EXPECT_TRUE(bench.WaitForPort(0, 0.4));
  // So it stays when one is killed before the module has taken its frequency.
  other.PointAllInfo().pwm.period[0] = 1000;
  other.WaitSeconds(0, 1);
  EXPECT_TRUE(bench.WaitForPort(0, 0.4));
}

TEST(Regulator, SwitchesItsLineOffAgainWhenAnotherProgramBringsItBack) {
  Bench bench;
  bench.Send({{kInput, kGround}, {kDigital, 1}, {kOutput, 1}, {kSetValue, -1000}, {kOn, 0}});
  Client other;
  ASSERT_TRUE(WaitFor([&] { return (other.GetDigOutEnable(0) & 0b10) != 0; }));
  const auto goes_off_again = [&] {
    other.WaitSeconds(0, 1);
    // One that writes the whole port may have read it while the line was on.
    EXPECT_EQ(other.SetDigOutput(0, 0b110), 0);
    return WaitFor([&] { return other.GetDigOutput(0) == 0b100; }, std::chrono::seconds(10));
  };
  EXPECT_TRUE(goes_off_again());
  EXPECT_TRUE(bench.WaitForPort(0));
  const LivePublisher thermometer("Thermometer", 0.02f, [](std::int64_t) { return 0.f; });
  bench.SetInput(other.ChannelId(other.WaitForChannel("Thermometer")).value());
  EXPECT_TRUE(goes_off_again()) << "no step comes for 50 s";
}

TEST(Regulator, MakesItsLineAnOutputWhileAnotherProgramDoesSoWithItsOwn) {
  Bench bench;
  Client other;
  const LivePublisher sensor("Sensor", 100, [](std::int64_t) { return 0.f; });
  bench.SetInput(other.ChannelId(other.WaitForChannel("Sensor")).value());
  bench.Send({{kDigital, 1}, {kOutput, 1}, {kSetValue, 1000}, {kOn, 0}});
  ASSERT_TRUE(bench.WaitForPort(0b10));
  ASSERT_EQ(other.SetDigOutEnable(0, 0), 0);
  // So that it has read the mask before the other one's line is in it.
  const qint64 host = ProcessesInHome("qxhost").value(0);
  const QScopeGuard go_on([=] { kill(host, SIGCONT); });
  ASSERT_TRUE(Suspend(host));
  const std::jthread at_once([&] { server::MakeLineOutput(bench.module.type, 0, 2); });
  RunEventsFor(std::chrono::milliseconds(300));
  bench.Send({{kSetValue, 900}});
  RunEventsFor(std::chrono::seconds(1));
  kill(host, SIGCONT);
  EXPECT_TRUE(WaitFor([&] { return other.GetDigOutEnable(0) == 0b110; }, std::chrono::seconds(5)));
}

TEST(Regulator, ALineThatItHasFoundOnGoesOffWhenItIsKilled) {
  Bench bench;
  Client other;
  const LivePublisher sensor("Sensor", 100, [](std::int64_t) { return 0.f; });
  bench.SetInput(other.ChannelId(other.WaitForChannel("Sensor")).value());
  bench.Send({{kDigital, 1}, {kOutput, 5}, {kSetValue, 1000}, {kOn, 0}});
  ASSERT_TRUE(bench.WaitForPort(0b10'0000));
  ASSERT_EQ(other.SetDigOutEnable(0, 0b10'0010), 0);
  ASSERT_EQ(other.SetBitDigOutput(0, 1), 0);
  // So that the line is to be on by the time the host hears of it.
  const qint64 host = ProcessesInHome("qxhost").value(0);
  const QScopeGuard go_on([=] { kill(host, SIGCONT); });
  ASSERT_TRUE(Suspend(host));
  bench.Send({{kOutput, 1}, {kOn, 0}});
  RunEventsFor(std::chrono::seconds(1));
  kill(host, SIGCONT);
  ASSERT_TRUE(bench.WaitForPort(0b10));
  RunEventsFor(std::chrono::seconds(1));
  kill(bench.program.ProcessId(), SIGKILL);
  EXPECT_TRUE(bench.WaitForPort(0));
}

TEST(Regulator, LeavesNoLineOnInAModuleWhoseLinkWasDownAsItWasToGoOff) {
  const auto module = [](const QString& link = {}) {
    return OnEthernet({.type = 14, .inputs = {Dc(0)}, .trace = ScratchPath("trace")}, OwnAddress(), link);
  };
  const Rig rig(module());
  Client client;
  HostedProgram program("Regulator");
  const auto expect_off_after = [&](const std::function<void()>& event) {
    for (const auto& [code, value] : Commands{{kDigital, 1}, {kOutput, 1}, {kSetValue, 1000}, {kOn, 0}}) {
      program.SetParam(code, value);
    }
    ASSERT_TRUE(WaitFor([&] { return client.GetDigOutput(0) == 0b10; }));
    rig.Rewrite(module(R"("down": true)"));
    ASSERT_TRUE(WaitFor([&] { return client.GetDigOutput(0) < 0; }));
    event();
    rig.Rewrite(module());
    EXPECT_TRUE(WaitFor([&] {
      const std::vector<PortChange> changes = Trace(module()).PortChanges();  // None yet when the module has just come.
      return !changes.empty() && changes.back().lines == 0;
    }));
  };
  expect_off_after([&] { program.SetParam(kOutput, 2); });
  ASSERT_TRUE(WaitFor([&] { return client.GetDigOutput(0) == 0; }));
  expect_off_after([&] { program.Stop(); });
}

TEST(Regulator, TheLineIsLowWhileItsAdcInputIsSwitchedOff) {
  Bench bench;
  Client client;
  bench.Send({{kDigital, 1}, {kOutput, 1}, {kInput, kGround}, {kSetValue, 1000}, {kOn, 0}});
  ASSERT_TRUE(bench.WaitForPort(0b10));
  client.OnOffChannel(0, kGround, 0);
  ASSERT_TRUE(WaitFor([&] { return client.Kind(kGround) == dataport::ChannelKind::kSwitchedOff; }));
  ASSERT_TRUE(bench.WaitForPort(0));
  client.WaitSeconds(0, 1);
  EXPECT_EQ(bench.trace.PortChanges().back().lines, 0);
  client.OnOffChannel(0, kGround, 1);
  EXPECT_TRUE(bench.WaitForPort(0b10));
}

TEST(Regulator, GoesOffWhenAnotherModuleBecomesTheFirst) {
  const RigModule own{.inputs = {Dc(0)}, .trace = ScratchPath("own")};
  const RigModule other{.type = 14, .inputs = {Dc(0)}, .trace = ScratchPath("other")};
  const Rig rig({own});
  HostedProgram program("Regulator");
  Client client;
  Sensor sensor(client, 100, 0);
  Panel panel;
  ASSERT_TRUE(panel.Attach(program.ProcessId()));
  ASSERT_TRUE(panel.Edit<Settings>([&](Settings& s) {
    s.input_channel_id = client.ChannelId(client.WaitForChannel("Sensor")).value();
    s.output_digital = s.output_channel = 1;
    s.set_value = 1000;
  }));
  const auto wait_for_lines = [&](std::uint32_t lines) {
    return WaitFor([&] {
      const std::vector<PortChange> changes = Trace(own).PortChanges();
      return !changes.empty() && changes.back().lines == lines;
    });
  };
  program.SetParam(kOn, 0);
  ASSERT_TRUE(wait_for_lines(0b10));
  rig.Rewrite({other, own});
  EXPECT_TRUE(wait_for_lines(0));
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Выход теперь у другого модуля") == 1; }));
  client.WaitSeconds(client.WaitForChannel("Sensor"), 1);
  EXPECT_TRUE(std::ranges::all_of(Trace(other).PortChanges(), [](const PortChange& c) { return c.lines == 0; }));
}

TEST(Regulator, DrivesAnOutputAgainOnlyIfItsOwnModuleWasAwayForAMoment) {
  const auto module = [](int serial, const QString& trace) {
    return RigModule{.serial = serial, .inputs = {Dc(0)}, .dac_outputs = 1, .trace = ScratchPath(trace)};
  };
  const RigModule own = module(1, "own"), other = module(2, "other"), bystander{.type = 17, .inputs = {Dc(0)}};
  const Rig rig({own, bystander});
  HostedProgram program("Regulator");
  Client client;
  const LivePublisher sensor("Sensor", 100, [](std::int64_t) { return 0.f; });
  Panel panel;
  ASSERT_TRUE(panel.Attach(program.ProcessId()));
  ASSERT_TRUE(panel.Edit<Settings>([&](Settings& s) {
    s.input_channel_id = client.ChannelId(client.WaitForChannel("Sensor")).value();
    s.out_max = s.set_value = 1000;
  }));
  const auto peak_since = [](const RigModule& driven, double from_s) {
    return Trace(driven).OutputBetween(0, from_s, TraceClock()).Peak();
  };
  const auto is_driven = [&] { return WaitFor([&, from_s = TraceClock()] { return peak_since(own, from_s) > 0.9; }); };
  const auto wait_for_output = [&](bool is_listed) {
    return WaitFor([&] { return (client.IdChanDac(0) >= 0) == is_listed; });
  };
  program.SetParam(kOn, 0);
  ASSERT_TRUE(is_driven());
  rig.Rewrite(bystander);
  ASSERT_TRUE(wait_for_output(false));
  rig.Rewrite({own, bystander});
  EXPECT_TRUE(is_driven());

  rig.Rewrite(bystander);
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Более 5 с не было выхода ЦАП") == 1; }));
  const double back_s = TraceClock();
  rig.Rewrite({own, bystander});
  ASSERT_TRUE(wait_for_output(true));
  RunEventsFor(std::chrono::seconds(2));
  EXPECT_EQ(peak_since(own, back_s), 0);

  program.SetParam(kOn, 0);
  ASSERT_TRUE(is_driven());
  const qint64 host = ProcessesInHome("qxhost").value(0);
  const QScopeGuard go_on([=] { kill(host, SIGCONT); });
  ASSERT_TRUE(Suspend(host));
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Более 5 с не было выхода ЦАП") == 2; }));
  kill(host, SIGCONT);
  EXPECT_FALSE(WaitFor([&] { return peak_since(own, TraceClock() - 0.1) > 0.9; }, std::chrono::seconds(10)));

  program.SetParam(kOn, 0);
  ASSERT_TRUE(is_driven());
  const double replaced_s = TraceClock();
  rig.Rewrite({other, bystander});
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Выбранный выход недоступен") == 1; }));
  program.SetParam(kOn, 0);
  RunEventsFor(std::chrono::seconds(2));
  EXPECT_EQ(peak_since(other, replaced_s), 0);
}

TEST(Regulator, DoesNotCloseTheLoopOverTheChannelThatTakesItsInputsPlace) {
  const Rig rig({.inputs = {Dc(1)}, .dac_outputs = 1});
  Client client;
  auto sensor = std::make_unique<Publisher>("Sensor", 100);
  std::optional<RunningDialog<MainDialog>> window(std::in_place);
  window->Edit([&](Settings& s) { s.input_channel_id = client.ChannelId(client.WaitForChannel("Sensor")).value(); });
  sensor.reset();
  client.WaitForNoChannel("Sensor");
  client.WaitSeconds(0, 1);
  EXPECT_TRUE(WaitForText(Control(*window, "measured"), "No Data"));
  EXPECT_EQ(window->windowTitle(), "Регулятор - Sensor (отключен)");

  window.reset();
  const Client takes_the_sensors_number;
  window.emplace();
  EXPECT_TRUE(WaitForText(Control(*window, "measured"), "No Data"));
  EXPECT_EQ(window->windowTitle(), "Регулятор - канал отключен");
}

TEST(Regulator, GoesOffWhenARecordBeginsOrEndsThatAnotherProgramsResultIsMadeOf) {
  const RigModule module{.inputs = {Sine(2000, 1)}, .trace = ScratchPath("trace")};
  const Rig rig(module);
  const HostedProgram meter("freqgauge");
  HostedProgram program("Regulator");
  Client client;
  QTimer reading;  // A record waits for every reader.
  reading.callOnTimeout([&] { client.NumFileUsed(0); });
  reading.start(10);
  client.PointAllInfo().reader_paced = 1;
  Panel panel;
  ASSERT_TRUE(panel.Attach(program.ProcessId()));
  ASSERT_TRUE(panel.Edit<Settings>([&](Settings& s) {
    s.input_channel_id = client.ChannelId(client.WaitForChannel("Частота " + client.Commentary(0))).value();
    s.output_digital = s.output_channel = 1;
    s.set_value = 2500;
  }));
  const Trace trace(module);
  const auto wait_for_lines = [&](std::uint32_t lines) {
    return WaitFor([&] {
      const std::vector<PortChange> changes = trace.PortChanges();
      return !changes.empty() && changes.back().lines == lines;
    });
  };
  const auto wait_for_message = [](int count) {
    return WaitFor([=] { return CountInJournal("Открыта или закрыта запись") == count; });
  };
  program.SetParam(kOn, 0);
  ASSERT_TRUE(wait_for_lines(0b10));
  program.SetParam(kSetValue, 1500);
  ASSERT_TRUE(wait_for_lines(0));

  LaggingRecord record(client);
  ASSERT_TRUE(record.PlayToEnd());
  ASSERT_TRUE(program.WaitForValue(1000, 1));  // The frequency of the record's tone.
  EXPECT_EQ(trace.PortChanges().back().lines, 0);
  EXPECT_TRUE(wait_for_message(1));

  program.SetParam(kOn, 0);
  ASSERT_TRUE(record.PlayToEnd());
  ASSERT_TRUE(wait_for_lines(0b10));
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(wait_for_message(2));
  EXPECT_TRUE(wait_for_lines(0));
}

TEST(Regulator, WaitsForAnInputThatIsNotListedYet) {
  constexpr int kSensorId = 4242, kFirstOfARecord = 0;
  Bench bench;
  Client client;
  for (const int id : {kFirstOfARecord, kSensorId}) {
    bench.SetInput(id);
    ASSERT_TRUE(WaitFor([&] { return std::isnan(bench.program.NextResult().at(0)); })) << id;
  }
  bench.Send({{kDigital, 1}, {kOutput, 1}, {kSetValue, 1000}, {kOn, 0}});
  client.WaitSeconds(0, 2);
  EXPECT_TRUE(std::ranges::all_of(bench.trace.PortChanges(), [](const PortChange& c) { return c.lines == 0; }));

  Sensor sensor(client, 100, 0);
  ASSERT_EQ(sensor.channel.SetID(0, kSensorId), 0);
  ASSERT_EQ(client.TalkAbout(static_cast<int>(server::Notice::kModify), server::kChannelDescribed), 0);
  ASSERT_TRUE(bench.program.WaitForValue(0, 0));
  bench.Send({{kOn, 0}});  // After 5 s it is off again.
  EXPECT_TRUE(bench.WaitForPort(0b10));
}

TEST(Regulator, KeepsItsInputAndItsProfileWhenTheListShifts) {
  const Rig rig({.inputs = {Dc(1)}, .dac_outputs = 1});
  WriteFile(pathctl::ConfigPath("step.pfl"), "3\t1\r\n0.2\t2\r\n1000\t2\r\n");
  Client client;
  auto earlier = std::make_unique<Publisher>("Earlier", 100);
  Sensor sensor(client, 100, 0);
  sensor.reading = 5;
  Publisher twin("Twin", 100);
  for (Publisher* publisher : {&sensor.channel, &twin}) ASSERT_EQ(publisher->SetID(0, 77), 0);

  RunningDialog<MainDialog> window;
  window.Edit([&](Settings& s) {
    s.input_channel = client.WaitForChannel("Sensor");
    s.input_channel_id = frame::kUnknownChannelId;
    s.hold_level = 0;
    platform::WriteField(s.profile_name, u"step.pfl");
  });
  Click(Control(window, "regulate"));
  ASSERT_TRUE(WaitForText(Control(window, "set_value"), "2.000"));
  const int index_before = window.settings().input_channel;
  earlier.reset();
  ASSERT_TRUE(WaitFor([&] { return window.settings().input_channel != index_before; }));
  client.WaitSeconds(0, 1.5);
  EXPECT_EQ(window.windowTitle(), "Регулятор - Sensor");
  EXPECT_EQ(TextOf(Control(window, "measured")).trimmed(), "5.000");
  EXPECT_EQ(TextOf(Control(window, "set_value")), "2.000");
}

TEST(Regulator, GivesASquareWaveAndASineOnADacOutputAndLeavesItSilent) {
  Bench bench;
  bench.Send({{kInput, kGround}, {kSetValue, 1000}, {kPwm, 1}, {kDutyMax, 30}, {kOn, 0}});
  double start_s = bench.WaitForVolts(0, 3.3) + 0.05;
  const std::vector<float> wave = bench.trace.OutputBetween(0, start_s, start_s + 1).volts;
  int rises = 0;
  for (std::size_t i = 1; i < wave.size(); ++i) rises += wave[i - 1] < 1 && wave[i] >= 1;
  EXPECT_EQ(rises, 10);
  EXPECT_NEAR(dsp::Mean(wave) / 3.3, 0.3, 0.002);

  bench.Send({{kOutMax, 2000}, {kSine, 1}, {kPwm, 0}, {kOutput, 1}});
  start_s = bench.WaitForVolts(1, -2);
  EXPECT_NEAR(Rms(bench.trace.OutputBetween(1, start_s, start_s + 0.5).volts), std::sqrt(2), 0.005);
  EXPECT_EQ(bench.trace.OutputBetween(0, start_s, start_s + 0.5).Peak(), 0);

  const Client keeps_the_server;
  bench.program.Stop();
  ASSERT_TRUE(WaitFor([&] { return !bench.program.IsRunning(); }));
  start_s = TraceClock() + 0.2;
  EXPECT_EQ(bench.trace.OutputBetween(1, start_s, start_s + 0.5).Peak(), 0);
}

TEST(Regulator, ItsOutputFallsSilentWhileItIsHeldUpAndComesBackWhole) {
  Bench bench;
  Client client;
  const auto gives = [&](float volts) {
    return WaitFor([&] {
      const double now_s = TraceClock();
      const auto [min, max] = dsp::MinMax(bench.trace.OutputBetween(0, now_s - 0.5, now_s).volts);
      return std::abs(min - volts) < 0.01 && std::abs(max - volts) < 0.01;
    });
  };
  bench.Send({{kInput, kGround}, {kSetValue, 1000}, {kOn, 0}});
  client.WaitUntil(0, 3);
  EXPECT_TRUE(gives(3.3));
  ASSERT_TRUE(Suspend(bench.program.ProcessId()));
  EXPECT_TRUE(gives(0));
  kill(bench.program.ProcessId(), SIGCONT);
  EXPECT_TRUE(gives(3.3));
}

TEST(Regulator, DrivesADacOutputByASlowSensorThatIsSecondsLateAndIsOffAtOnce) {
  Bench bench;
  Client client;
  Sensor sensor(client, 1, 2);
  bench.SetInput(client.ChannelId(client.WaitForChannel("Sensor")).value());
  bench.Send({{kSetValue, 1000}, {kOn, 0}});
  EXPECT_TRUE(WaitFor([&] {
    const double now_s = TraceClock();
    return dsp::MinMax(bench.trace.OutputBetween(0, now_s - 3, now_s).volts).min > 3.29;
  }));

  // Once the sensor has caught up, seconds of the drive are queued.
  sensor.late_s = 0;
  client.WaitSeconds(0, 2);
  bench.Send({{kOff, 0}});
  bench.program.DropResults();
  bench.program.NextResult();
  const double off_s = TraceClock();
  EXPECT_EQ(bench.trace.OutputBetween(0, off_s + 1, off_s + 2).Peak(), 0);
}

TEST(Regulator, TakesTheStepsOfASlowInputOnlyOnce) {
  Bench bench;
  Client client;
  Publisher thermometer("Thermometer", 0.1f);
  bench.SetInput(client.ChannelId(client.WaitForChannel("Thermometer")).value());
  thermometer.Append(std::vector{7.f});
  ASSERT_TRUE(bench.program.WaitForValue(7, 0));
  int steps = 0;
  QObject::connect(&bench.program, &unit::UnitHost::ResultReceived, &bench.program, [&] { ++steps; });
  for (const int level : {1, 2, 3, 4, 5, 6}) {
    bench.program.SetParam(kSetValue, level);
    RunEventsFor(std::chrono::milliseconds(500));
  }
  EXPECT_LT(steps, 100) << "15 s have 75";
}

TEST(Regulator, DrivesOnlyTheChosenDacOutputAlsoWhenAnotherProgramHasThat) {
  const RigModule module{.type = 6, .inputs = {Dc(0)}, .dac_outputs = 2, .trace = ScratchPath("trace")};
  const Rig rig(module);
  const Trace trace(module);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);

  std::optional<RunningDialog<MainDialog>> window;
  const auto expect_complaint = [](QWidget& box) {
    EXPECT_EQ(TextOf(box), "Генератор 1 занят другой программой. Регулирование выключено");
  };
  EXPECT_TRUE(InModalDialog([&] { window.emplace(); }, expect_complaint));
  window->Edit([](Settings& s) { s.set_value = 1000; });
  auto& button = Control<QPushButton>(*window, "regulate");
  const double start_s = TraceClock();
  EXPECT_TRUE(InModalDialog([&] { Click(button); }, expect_complaint));
  EXPECT_EQ(TextOf(button), "Включить");
  RunEventsFor(std::chrono::seconds(2));
  EXPECT_EQ(trace.OutputBetween(1, start_s, TraceClock()).Peak(), 0);
  EXPECT_EQ(window->settings().output_channel, 0);

  generator.DisconnectDac(0);
  Click(button);
  EXPECT_TRUE(WaitFor([&] { return trace.OutputBetween(0, start_s, TraceClock()).Peak() > 3.2; }));
}

TEST(Regulator, DrivesTheChosenOutputOrNoneAtTheNextStartWithOtherModules) {
  const auto module = [](int serial, const QString& trace) {
    return RigModule{.serial = serial, .inputs = {Dc(0)}, .dac_outputs = 1, .trace = ScratchPath(trace)};
  };
  const RigModule own = module(2, "own"), newcomer = module(1, "newcomer"), third = module(3, "third");
  const auto gives = [](const RigModule& driven, float volts) {
    return WaitFor([&] {
      const double now_s = TraceClock();
      return std::abs(Trace(driven).OutputBetween(0, now_s - 0.5, now_s).Peak() - volts) < 0.1;
    });
  };
  const Rig rig(own);
  const Desktop desktop;
  const auto next_day = [&](RemoteWindow& window, const std::vector<RigModule>& modules) {
    window.process().Signal(SIGTERM);
    ASSERT_EQ(window.process().WaitForExit(), 0);
    ASSERT_TRUE(WaitFor([] { return ProcessesInHome("qxhost").empty(); }));
    rig.Rewrite(modules);
  };
  Settings settings;
  settings.set_value = 1000;
  WriteFile(pathctl::ConfigPath("regul1.cfg"), frame::ToBytes(settings));
  {
    RemoteWindow window("Regulator");
    window.Press("regulate");
    EXPECT_TRUE(gives(own, 3.3f));
    next_day(window, {newcomer, own});
  }
  {
    RemoteWindow window("Regulator");
    window.Press("regulate");
    EXPECT_TRUE(gives(own, 3.3f));
    EXPECT_TRUE(gives(newcomer, 0));
    next_day(window, {newcomer, third});
  }
  RemoteWindow window("Regulator");
  const QString complaint = "Выбранный выход недоступен. Регулирование выключено";
  EXPECT_TRUE(window.WaitForText("qt_msgbox_label", complaint));
  window.Press("OK");
  window.Press("regulate");
  EXPECT_TRUE(window.WaitForText("qt_msgbox_label", complaint));
  window.Press("OK");
  window.Press("parameters");
  window.Choose("input", "Sig_1_1");  // Its own has gone too.
  window.Choose("output", "Генератор 2");
  window.Press("apply");
  window.Press("regulate");
  EXPECT_TRUE(gives(third, 3.3f));
}

TEST(Regulator, KeepsAModulesPwmWithinItsDutiesAlsoByThePidLaw) {
  Bench bench;
  bench.Send({{kInput, kGround}, {kDigital, 1}, {kPwm, 1}, {kOutput, 1}, {kDutyMax, 30}});
  bench.Send({{kPid, 1}, {kUseP, 1}, {kUseI, 1}, {kSetValue, 1000}, {kOn, 0}});
  EXPECT_TRUE(bench.WaitForPort(0, 0.3)) << "the level is the highest";
  RunEventsFor(std::chrono::seconds(1));
  for (const PortChange& change : bench.trace.PortChanges()) EXPECT_LE(change.pwm[1], 0.3);
}

TEST(Regulator, LeavesACoolerOffAfterTheEndOfItsProfile) {
  Bench bench;
  Client client;
  Sensor room(client, 100, 0);
  room.reading = 20;
  bench.SetInput(client.ChannelId(client.WaitForChannel("Sensor")).value());
  WriteFile(pathctl::ConfigPath("warm.pfl"), "2\t30\r\n1\t30\r\n");
  bench.program.SetText(kProfile, "warm.pfl");
  bench.Send({{kInvert, 1}, {kHold, 0}, {kOn, 0}});
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Профиль закончился") == 1; }));
  RunEventsFor(std::chrono::seconds(2));
  const double now_s = TraceClock();
  EXPECT_EQ(bench.trace.OutputBetween(0, now_s - 5, now_s).Peak(), 0) << "0° would ask for full cooling";
}

TEST(Regulator, ALimitThatIsTypedWithItsUnitDoesNotLeaveTheOldOneInForceUnnoticed) {
  const RigModule module{.inputs = {Dc(0)}, .dac_outputs = 1, .trace = ScratchPath("trace")};
  const Rig rig(module);
  Settings settings;
  settings.set_value = 1000;
  WriteFile(pathctl::ConfigPath("regul1.cfg"), frame::ToBytes(settings));
  const Desktop desktop;
  RemoteWindow window("Regulator");
  window.Press("parameters");
  const auto apply = [&](const QString& limit) {
    desktop.Click(window.PlaceOf("out_max"));
    window.Type("out_max", limit);
    desktop.Click(window.PlaceOf("apply"));
  };
  apply("500 mV");
  EXPECT_TRUE(window.WaitForText("qt_msgbox_label", "Недопустимое значение: 500 mV"));
  window.Press("OK");
  apply("500");
  window.Press("Включить");
  const auto peak = [trace = Trace(module)] { return trace.OutputBetween(0, TraceClock() - 1, TraceClock()).Peak(); };
  EXPECT_TRUE(WaitFor([&] { return peak() > 0; }));
  RunEventsFor(std::chrono::seconds(1));
  EXPECT_NEAR(peak(), 0.5, 0.01);
}

TEST(Regulator, FollowsAProfileThatIsNamedByACommand) {
  Bench bench;
  WriteFile(pathctl::ConfigPath("ramp.pfl"), "2\t500\r\n10\t1500\r\n");
  bench.program.SetText(kProfile, "ramp.pfl");
  // With nothing but a proportional term and no input, the output is the set value, a little smoothed.
  bench.Send({{kInput, kGround}, {kHold, 0}, {kPid, 1}, {kUseP, 1}, {kKp, 1}, {kTk, 0.1}});
  ASSERT_TRUE(bench.program.WaitForValue(0, 1));
  bench.Send({{kOn, 0}});
  const double start_s = bench.WaitForVolts(0, 0.5 * (1 - std::exp(-2)));
  // Over two seconds of the ramp, so that a step that comes late on a busy computer counts as little as it is.
  const auto mean_volts = [&](double from_s, double to_s) {
    return dsp::Mean(bench.trace.OutputBetween(0, start_s + from_s, start_s + to_s).volts);
  };
  EXPECT_NEAR(mean_volts(1.2, 1.8), 0.5, 0.002);
  EXPECT_NEAR(mean_volts(3, 5), 0.7, 0.02);
  EXPECT_NEAR(mean_volts(9, 11), 1.3, 0.02);
  EXPECT_NEAR(mean_volts(12.8, 13.4), 0, 0.002);
}

class Parameters : public testing::Test {
 protected:
  /// Presses a button that asks a question, and answers it. Returns the question.
  static QString Answer(const std::function<void()>& ask, QMessageBox::StandardButton answer) {
    QString question;
    EXPECT_TRUE(InModalDialog(ask, [&](QWidget& box) {
      question = TextOf(box);
      static_cast<QMessageBox&>(box).button(answer)->click();
    }));
    return question;
  }
  /// Enter is enough for a new file.
  static void SaveAs(QWidget& dialog, const QString& path) {
    QTimer confirm;
    confirm.callOnTimeout([] {
      auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
      if (!box) return;
      if (box->text().endsWith("Создать его?")) return QTest::keyClick(box, Qt::Key_Return);
      box->button(QMessageBox::Ok)->click();
    });
    confirm.start(1);
    ChooseFile([&] { Click(Control(dialog, "save_profile")); }, path);
  }

  Rig rig_{RigModule{.inputs = {Dc(1), Dc(2)}, .dac_outputs = 1}};
  RunningDialog<MainDialog> window_;
};

TEST_F(Parameters, AreLimitedAndApplyingThemSwitchesRegulationOff) {
  Click(Control(window_, "regulate"));
  ASSERT_TRUE(InModalDialog([&] { Click(Control(window_, "parameters")); },
                            [](QWidget& dialog) {
                              const auto type = [&](const char* name, const char* text) {
                                auto& box = Control<QLineEdit>(dialog, name);
                                box.selectAll();
                                QTest::keyClicks(&box, text);
                                emit box.editingFinished();
                                return box.text();
                              };
                              Choose(Control<QComboBox>(dialog, "input"), 1);
                              EXPECT_NEAR(type("out_min", "-1e6").toDouble(), -9000, 1);
                              EXPECT_EQ(type("history_length", "1e6"), "4000.0");
                              Click(Control(dialog, "modulation"));
                              Click(Control(dialog, "pwm"));
                              EXPECT_FALSE(Control<QCheckBox>(dialog, "modulation").isChecked());
                              Click(Control(dialog, "digital"));
                              EXPECT_FALSE(Control<QCheckBox>(dialog, "pwm").isChecked()) << "this module has no PWM";
                              EXPECT_EQ(type("out_min", "5"), "0.0000000");
                              Choose(Control<QComboBox>(dialog, "output"), 5);
                              Click(Control(dialog, "apply"));
                            }));
  EXPECT_EQ(TextOf(Control(window_, "regulate")), "Включить");
  EXPECT_TRUE(WaitFor([&] { return window_.port().GetDigOutEnable(0) == 1 << 5; }));
  EXPECT_EQ(window_.port().IsFreeChanDac(0), 0);
  EXPECT_TRUE(WaitForReading(Control(window_, "measured"), 2000, 1));
}

TEST_F(Parameters, ADoubleClickSwitchesRegulationOffAndNotOnAgain) {
  auto& button = Control(window_, "regulate");
  Click(button);
  ASSERT_EQ(TextOf(button), "Выключить");
  QApplication::setDoubleClickInterval(10'000);
  for (int click = 0; click < 4; ++click) Click(button);
  EXPECT_EQ(TextOf(button), "Включить");
}

TEST_F(Parameters, AnotherInputBeginsTheHistoryAnew) {
  auto& chart = Control<HistoryChart>(window_, "chart");
  for (const auto& [input, level] : {std::pair(1, 2000), {0, 1000}}) {
    window_.Edit([=](Settings& s) {
      s.input_channel = input;
      s.input_channel_id = frame::kUnknownChannelId;
    });
    EXPECT_TRUE(WaitFor([&] { return std::abs(chart.Mathly() + chart.Mathdy() - 1.1 * level) < 0.1 * level; }));
    chart.PushDataToClipBoard();
    const QString earliest = QGuiApplication::clipboard()->text().section('\n', 0, 0);
    EXPECT_TRUE(earliest.endsWith("\tnan\tnan\tnan")) << earliest.toStdString();
    QTest::keyClick(&chart, Qt::Key_T);
    EXPECT_TRUE(QGuiApplication::clipboard()->text().contains("Текущий = ")) << "The cursor is at the newest step.";
  }
}

TEST_F(Parameters, AnInputWhoseTimeIsSetBackIsMeasuredOn) {
  Client client;
  Publisher sensor("Sensor", 100);
  const int channel = client.WaitForChannel("Sensor");
  window_.Edit([&](Settings& s) {
    s.input_channel = channel;
    s.input_channel_id = client.ChannelId(channel).value();
  });
  for (const auto& [first_s, level] : {std::pair(50'000, 1000.f), {1, 2000.f}}) {
    double end_s = first_s;
    const auto is_measured = [&] {
      sensor.PutData(0, end_s += 0.1, std::vector(10, level));
      return TextOf(Control(window_, "measured")).toDouble() == level;
    };
    EXPECT_TRUE(WaitFor(is_measured)) << first_s;
  }
}

TEST_F(Parameters, AnInputThatIsChosenInARecordLastsAsLongAsThat) {
  const auto choose = [&](int input, const std::function<void()>& meanwhile) {
    return InModalDialog([&] { Click(Control(window_, "parameters")); },
                         [&](QWidget& dialog) {
                           Choose(Control<QComboBox>(dialog, "input"), input);
                           meanwhile();
                           Click(Control(dialog, "apply"));
                         });
  };
  const auto leave = [&] {
    window_.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    EXPECT_TRUE(WaitFor([&] { return !window_.channels().IsRecord(); }));
  };
  ASSERT_TRUE(choose(1, [] {}));
  const QString title = window_.windowTitle();
  for (const bool is_applied_later : {false, true}) {
    const LaggingRecord record(window_.port());
    ASSERT_TRUE(WaitFor([&] { return window_.channels().IsRecord(); }));
    ASSERT_TRUE(choose(
        0, is_applied_later ? std::function(leave) : [] {}));
    if (!is_applied_later) {
      EXPECT_EQ(window_.windowTitle(), "Регулятор - Tone1");
      Click(Control(window_, "regulate"));
      EXPECT_TRUE(Answer(leave, QMessageBox::Ok).startsWith("Закрыта запись"));
    }
    EXPECT_EQ(TextOf(Control(window_, "regulate")), "Включить");
    EXPECT_EQ(window_.windowTitle(), title);
    EXPECT_TRUE(WaitForReading(Control(window_, "measured"), 2000, 1));
  }
}

TEST(Regulator, MeasuresTheModulesWhenTheyComeAfterTheDemonstrationAlsoAfterARestart) {
  const Rig rig(std::vector<RigModule>{});
  const Client keeps_the_server;
  QTimer confirm;  // That there is no output.
  confirm.callOnTimeout([] {
    if (QWidget* box = QApplication::activeModalWidget()) box->close();
  });
  confirm.start(10);
  std::optional<RunningDialog<MainDialog>> closed(std::in_place);
  const RunningDialog<MainDialog> open;
  ASSERT_TRUE(WaitForText(*closed, "Регулятор - Demo 1"));
  closed.reset();
  rig.Rewrite({.inputs = {Dc(1)}, .channels = {{"Oven"}}});
  EXPECT_TRUE(WaitForText(open, "Регулятор - Oven"));
  closed.emplace();
  EXPECT_TRUE(WaitForText(*closed, "Регулятор - Oven"));
  EXPECT_TRUE(WaitForReading(Control(*closed, "measured"), 1000, 1));

  rig.UnplugAll();
  EXPECT_TRUE(WaitForText(*closed, "Регулятор - Oven (отключен)"));
  closed.reset();
  closed.emplace();
  EXPECT_FALSE(closed->windowTitle().contains("Demo")) << "It waits for the module.";
}

TEST_F(Parameters, EditAProfileAndSaveEveryRowIntoTheConfigurationFolder) {
  WriteFile(pathctl::ConfigPath("long.pfl"), QByteArray("1 -2.5\n").repeated(17));
  ParametersDialog dialog(window_.settings(), {}, window_.port(), nullptr);
  dialog.show();
  Click(Control(dialog, "follow"));
  const auto apply = [&] { Click(Control(dialog, "apply")); };
  EXPECT_TRUE(Answer(apply, QMessageBox::Cancel).startsWith("Файл профиля не задан!"));

  ChooseFile([&] { Click(Control(dialog, "open_profile")); }, pathctl::ConfigPath("long.pfl"));
  auto& table = Control<frame::CListCtrlEx>(dialog, "points");
  table.BeginEdit(15, 1);
  Type(*table.indexWidget(table.currentIndex()), "7,5");
  EXPECT_TRUE(Answer(apply, QMessageBox::Cancel).startsWith("Файл профиля был изменен!"));

  QString failed;
  QObject::connect(dialog.profile(), &ProfileEditor::SaveFailed, [&](const QString& path) { failed = path; });
  QDir().mkdir(pathctl::ConfigPath("folder.pfl"));
  SaveAs(dialog, ScratchPath("folder.pfl"));
  EXPECT_EQ(failed, pathctl::ConfigPath("folder.pfl"));
  SaveAs(dialog, ScratchPath("new"));
  EXPECT_EQ(ReadFile(pathctl::ConfigPath("new.pfl")),
            QByteArray("1.000000\t-2.500000\r\n").repeated(15) + "1.000000\t7.500000\r\n");

  const auto rename = [&] { Type(Control(dialog, "profile_name"), "copy.pfl"); };
  EXPECT_TRUE(Answer(rename, QMessageBox::Cancel).startsWith("Файл профиля был изменен!"));
  EXPECT_EQ(table.Number(15, 1), 7.5) << "a new name keeps the points";
  SaveAs(dialog, ScratchPath("copy 2.5"));
  apply();
  EXPECT_EQ(dialog.result(), QDialog::Accepted);
  EXPECT_EQ(platform::ReadField(dialog.settings().profile_name), "copy 2.5.pfl");
}

}  // namespace
}  // namespace qelora::regulator
