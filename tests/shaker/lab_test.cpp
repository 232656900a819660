#include <gtest/gtest.h>

#include <csignal>

#include "automation/Regulator/settings.h"
#include "dsp/statistics.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"
#include "shaker_recorder.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/shaker/scenario/shaker_scenario.h"
#include "support/suspend.h"

namespace qelora {
namespace {

using namespace std::chrono_literals;
using test::TraceClock;

struct LabTest {
  const char* program;
  const char* open;
  const char* example;
  /// What of the example is changed for it to last.
  QByteArray end, late_end;
  const char* running;
  double level_g;  ///< Of a noise it is the RMS value.
  bool is_noise = false;
};

/// A shaker test in a laboratory that goes about its work.
class Laboratory : public testing::TestWithParam<LabTest> {
 protected:
  Laboratory() { SetSensors("g", test::kShakerVoltsPerG); }

  void SetSensors(const QString& unit, double volts_per_unit, double amplifier = 1) {
    formats::DeviceConfig device = device_;
    for (int input = 0; input < test::kRecorderInputs; ++input) {
      device.channels.push_back({.id = input,
                                 .name = QString("Sensor %1").arg(input + 1),
                                 .units = unit,
                                 .Sense = volts_per_unit,
                                 .Amplify = amplifier});
    }
    test::SaveDevicesConfig(device);
  }

  double Loudest(double from_s, double to_s) const {
    constexpr double kWindowS = 0.25;
    double loudest_v = 0;
    for (; from_s + kWindowS <= to_s; from_s += kWindowS) {
      const std::vector<float> table = scenario_.trace().InputBetween(0, from_s, from_s + kWindowS).volts;
      loudest_v = std::max(loudest_v, GetParam().is_noise ? dsp::StandardDeviation(table) : dsp::MinMax(table).Peak());
    }
    return loudest_v / test::kShakerVoltsPerG;
  }

  bool ReachesLevel() const {
    // By then the modules have started anew after whatever happened.
    const double from_s = TraceClock() + 2;
    return test::WaitFor([&] {
      const double now_s = TraceClock();
      return Loudest(std::max(from_s, now_s - 1.5), now_s) > 0.85 * GetParam().level_g;
    });
  }

  const test::ShakerScenario scenario_{test::ShakerRecorder()};
  const formats::DeviceConfig device_ =
      test::DeviceAsItIs(test::kRecorderInputs, test::kRecorderSerial, test::kRecorderType);
};

TEST_P(Laboratory, NothingThatHappensInItRaisesOrEndsARunningTest) {
  test::Client client;
  test::RemoteWindow program(GetParam().program);
  program.Press(GetParam().open);
  program.ChooseFile(test::ExampleForRecorder(GetParam().example, GetParam().end, GetParam().late_end));
  ASSERT_TRUE(program.WaitForText("journal", QString("new_%1 загружен").arg(GetParam().example)))
      << program.Text("journal").value_or("none").toStdString();
  if (program.Text("ramp_up") || program.TryPress("Коэффициент управления")) program.Enter("ramp_up", "3");
  program.Press("Старт");
  ASSERT_TRUE(program.WaitForText("journal", GetParam().running, 1, 2 * test::kPatience));
  const double start_s = TraceClock();
  ASSERT_TRUE(ReachesLevel());

  regulator::Settings settings;
  settings.output_channel = 1;
  settings.set_value = 1000;
  test::WriteFile(pathctl::ConfigPath("regul1.cfg"), frame::ToBytes(settings));
  std::optional<test::RemoteWindow> recorder, regulator;
  const struct {
    const char* name;
    std::function<void()> happens;
    bool asks = false;  ///< Whether to go on.
  } events[] = {
      {"a card is read",
       [&] {
         recorder.emplace("autolog");
         EXPECT_TRUE(recorder->WaitForText("card_files", "199.DAT"));
         recorder->Press("refresh");
       }},
      {"an output is taken",
       [&] {
         regulator.emplace("Regulator");
         regulator->Press("Включить");
       }},
      {"it is returned", [&] { regulator->Press("Выключить"); }},
      {"programs are closed",
       [&] {
         for (auto* closed : {&recorder, &regulator}) {
           (*closed)->process().Signal(SIGTERM);
           EXPECT_EQ((*closed)->process().WaitForExit(), 0);
         }
       }},
      {"a module is plugged in",
       [&] {
         scenario_.PlugIn({{.type = 12, .serial = 77, .inputs = {test::Sine(100, 1)}}});
         client.WaitForChannel("Sig_3_1");
       }},
      {"it is unplugged",
       [&] {
         scenario_.PlugIn({});
         client.WaitForNoChannel("Sig_3_1");
       }},
      {"a sensitivity is mistyped",
       [&] {
         SetSensors("g", 10 * test::kShakerVoltsPerG);
         test::RunEventsFor(3s);
         SetSensors("g", test::kShakerVoltsPerG);
       }},
      {"an amplifier's factor is mistyped",
       [&] {
         SetSensors("g", test::kShakerVoltsPerG, 10);
         test::RunEventsFor(3s);
         SetSensors("g", test::kShakerVoltsPerG);
       }},
      {"another unit is tried",
       [&] {
         SetSensors("м/с^2", test::kShakerVoltsPerG);
         test::RunEventsFor(8s);
         SetSensors("g", test::kShakerVoltsPerG);
       },
       true},
      {"the test is paused",
       [&] {
         program.Press("pause");
         test::RunEventsFor(2s);
         program.Press("pause");
       }},
      {"the computer sleeps",
       [&] {
         const QList<qint64> processes = test::ProcessesInHome();
         for (const qint64 process : processes) EXPECT_TRUE(test::Suspend(process));
         test::RunEventsFor(8s);
         for (const qint64 process : processes) ::kill(static_cast<pid_t>(process), SIGCONT);
       },
       true},
      {"a record is played",
       [&] {
         test::WriteFile(test::ScratchPath("sig0001.anp"), "played\nFRQ 500\n");
         test::WriteFile(test::ScratchPath("sig0001.ana"), QByteArray(4000, 0));
         server::ServerInfoS& info = client.PointAllInfo();
         EXPECT_TRUE(platform::WritePathField(info.ReaderFolder, test::ScratchPath("")));
         info.ReaderMode = server::PlaybackMode::kEnter;
         EXPECT_TRUE(program.WaitForText("resume_question", "Возобновить?"));
         info.ReaderMode = server::PlaybackMode::kLeave;
         EXPECT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 0; }));
       },
       true},
  };
  for (const auto& [name, happens, asks] : events) {
    SCOPED_TRACE(name);
    happens();
    if (asks) {
      EXPECT_TRUE(program.WaitForText("resume_question", "Возобновить?"));
      program.Press("Да");
    }
    ASSERT_TRUE(ReachesLevel()) << program.Text("journal")->toStdString();
  }
  EXPECT_LT(Loudest(start_s, TraceClock()), 1.5 * GetParam().level_g);
}

INSTANTIATE_TEST_SUITE_P(, Laboratory,
                         testing::Values(LabTest{"sweepshake", "Открыть проект ...", "example_SWP_1.kwp", "       60 ",
                                                 "     3000 ", "в безопасных пределах", 1},
                                         LabTest{"randshake", "Открыть проект ...", "example_RSX_1.rsx",
                                                 "40.000000\t25.000000", "9000.000000\t100.000000", "Режим установлен",
                                                 4.45, true},
                                         LabTest{"Shock", "Открыть проект...", "example_SHK_1.shk", "10 60 1 0",
                                                 "1000 60 1 0", "Начинается воспроизведение ударов", 10},
                                         LabTest{"shockburst", "Открыть проект...", "Example_QBZ_1.qbz", "\t20\n",
                                                 "\t2000\n", "Проводятся виброиспытания", 5}),
                         [](const auto& info) { return std::string(info.param.program); });

}  // namespace
}  // namespace qelora
