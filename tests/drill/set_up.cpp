#include "set_up.h"

#include <QCoreApplication>
#include <functional>

#include "automation/Filtration/settings.h"
#include "automation/Regulator/settings.h"
#include "drive.h"
#include "graphs/stripchart/settings.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/channel_kind.h"
#include "support/home.h"
#include "support/sensors/sensors.h"
#include "support/wire.h"

namespace qelora::drill {
namespace {

constexpr int kInputs = 32;
constexpr int kFilters = 2;

/// The odd inputs are tones, the even ones ramps.
test::RigModule WithTonesAndRamps(test::RigModule module, int inputs) {
  module.rate_hz = kRateHz;
  for (int pair = 0; pair < inputs / 2; ++pair)
    module.inputs << test::Sine(kFirstToneHz + 100 * pair, 1) << test::Ramp();
  return module;
}

test::RigModule Accelerometer() {
  return Drive::WithOutput(
      {.type = 12, .serial = 7, .inputs = {test::Sine(80, 1)}, .more_keys = R"("sensor": {"unit": "g"})"});
}

/// The `Regulator` holds it at 1 V, for which it takes 2 V. With each new host it is cold at once, and the law then
/// adds to those 2 V.
test::RigModule Heater() {
  return {.type = 17,
          .serial = 8,
          .inputs = {test::Loop(0, 0.5, 0, {test::Lag(1)})},
          .dac_outputs = 1,
          .dac_rate_hz = 10'000,
          .channels = {{.name = "Нагреватель"}},
          .trace = test::ScratchPath("heater")};
}

template <typename Settings>
void WriteBlock(const QString& file, const std::function<void(Settings&)>& change) {
  Settings settings;
  change(settings);
  test::WriteFile(pathctl::ConfigPath(file), frame::ToBytes(settings));
}

void WriteInstrumentSettings() {
  WriteBlock<regulator::Settings>("regul1.cfg", [](auto& s) {
    const test::RigModule heater = Heater();
    s.input_channel_id = server::AdcChannelId(heater.type, heater.serial, 0);
    s.output_channel = 2;
    s.pid_mode = s.use_p = s.use_i = 1;
    s.kp = 0.5;
    s.ki = 0.15;
    s.set_value = 1000;
    s.out_max = 5000;
  });
  WriteBlock<filtration::Settings>("chainflow01.cfg", [](auto& s) {
    s.filter_count = kFilters;
    s.filters[0].stages.low_pass_on = 1;
    s.filters[1].stages.envelope_on = 1;
  });
  WriteBlock<stripchart::Settings>("strip01.cfg", [](auto& s) {
    s.interval = 1;
    s.window = 600;
    s.write_file = 1;
  });
}

/// At once at its level, and for ever: 4.45 g on the standard shaker.
void WriteRandomTest() {
  const QString profile = pathctl::ConfigPath("drill.rsx");
  test::WriteFile(profile, R"(randshake profile version 3
[PROFILE START]
LOG
2048
20	0.01	3	-3
2000	0.01	3	-3
[PROFILE STOP]
[CHANNEL START]
99290880	3
[CHANNEL STOP]
[CONTROL START]
0
[CONTROL STOP]
[SCHEDULE START]
1000000	100	0
[SCHEDULE STOP]
)");
  constexpr int kHeaderBytes = 304;
  constexpr int kPathBytes = 1000;
  constexpr int kColourBytes = 160;
  const QByteArray path(reinterpret_cast<const char*>(profile.utf16()), 2 * profile.size());
  test::WriteFile(
      pathctl::ConfigPath("randshake.cfg"),
      QByteArray(kHeaderBytes, '\0') + path.leftJustified(kPathBytes, '\0') + QByteArray(kColourBytes, '\0'));
  test::WriteFile(pathctl::ConfigPath("shaker.cfg"),
                  test::ReadFile(QCoreApplication::applicationDirPath() + "/../bin/template/shaker.cfg"));
}

/// The first channel goes over the link. By the sender's description `writer` takes it for a program's, and leaves it
/// out.
void WriteLinkSettings() {
  const QString description = "Программа";
  QByteArray sender = QByteArray("netpublish.exe").leftJustified(732, '\0');
  sender[299] = static_cast<char>(description.size());
  sender.replace(308, 2 * description.size(), reinterpret_cast<const char*>(description.utf16()),
                 2 * description.size());
  sender[528] = 100;  // So many channels were listed at the save; later ones go over the link by themselves.
  sender[532] = 1;
  test::WriteFile(pathctl::ConfigPath("netpublish00.cfg"), sender);
  test::WriteFile(pathctl::ConfigPath("netfetch00.cfg"),
                  QByteArray("netfetch.exe").leftJustified(304, '\0') + "127.0.0.1" + '\0');
}

}  // namespace

std::vector<test::RigModule> Modules() {
  return {WithTonesAndRamps({}, kInputs), Accelerometer(), test::StandardShaker(), Heater(),
          test::OnUsb(WithTonesAndRamps({.type = 14, .serial = 9}, 4))};
}

int OwnChannels() {
  int channels = 0;
  for (const test::RigModule& module : Modules()) {
    channels += static_cast<int>(module.inputs.size()) + module.dac_outputs;  // Each output has its echo.
  }
  return channels;
}

QByteArray StandRig() {
  const QString sensor = test::SmartSensor(1, {test::SensorChannel("Sensor", 100, "float", test::Ramp())});
  const QByteArray modules = test::RigText(Modules()).trimmed().chopped(1);
  return modules + R"(, "boards": [)" + test::SensorBoard("rs485", "1", {sensor}).toUtf8() + "]}";
}

std::vector<Program> Programs(bool has_link) {
  std::vector<Program> programs{{.name = kDacHolder, .outputs_taken = 1},
                                {.name = kWriter},
                                {.name = "narrowspec"},
                                {.name = "octavespec"},
                                {.name = "dcgauge"},
                                {.name = "freqgauge", .published_channels = 1},
                                {.name = "phasegauge", .published_channels = 1},
                                {.name = "stripchart"},
                                {.name = "Filtration", .published_channels = kFilters},
                                {.name = "mbbridge", .published_channels = 1, .comes_with_server = true},
                                {.name = "Regulator", .outputs_taken = 1},
                                // With an analyser for the output, and one for the table.
                                {.name = "randshake", .slots_taken = 3, .outputs_taken = 1}};
  if (has_link) {
    programs.push_back({.name = "netpublish"});
    programs.push_back({.name = "netfetch", .published_channels = 1, .slots_taken = 2});
  }
  programs.push_back({.name = "vibgauge", .published_channels = 3});
  return programs;
}

std::vector<DrivenOutput> DrivenOutputs() {
  // A normal noise of 2 kHz gets to 5 times its RMS every few minutes, and to 7.5 times it never.
  constexpr double kNoiseCrest = 5;
  return {{kDacHolder, Accelerometer(), Drive::kLevelV, Drive::kCrestFactor},
          {"Regulator", Heater(), 2, 1, {"OK", "Включить"}},
          {"randshake", test::StandardShaker(), 0.405, kNoiseCrest, {"Да", "Старт"}}};
}

void WriteSettings(bool has_link) {
  test::WriteFile(pathctl::ConfigPath("writer.cfg"),
                  "<Writer><Duration>10</Duration><Preamble>2</Preamble><Continuously>1</Continuously>"
                  "<StartRecording>1</StartRecording></Writer>");
  WriteInstrumentSettings();
  WriteRandomTest();
  if (has_link) WriteLinkSettings();
}

}  // namespace qelora::drill
