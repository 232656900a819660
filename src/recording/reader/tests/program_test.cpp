#include <gmock/gmock.h>

#include <QFileInfo>
#include <csignal>
#include <cstring>

#include "dsp/statistics.h"
#include "platform/bytes.h"
#include "platform/text.h"
#include "recording/reader/settings.h"
#include "records.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/desktop.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/instrument/scenario.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"
#include "support/trace.h"

// Channel time stands still under a stopped player, so the scenario must not wait for it.
QELORA_INSTRUMENT_SCENARIO(Reader, .settings_file = "reader.cfg", .block_size = 616, .copy_data_code = 3,
                           .family = qelora::frame::Family::kOlder, .probe = {608, 1}, .uses_server = false);

namespace qelora::reader {
namespace {

using pathctl::CPathctlCtrl;
using test::Process;
using test::WaitFor;

using pathctl::ConfigPath;

ReaderSettings SettingsFor(const QString& folder, const char* identity = "READER.EXE") {
  ReaderSettings settings;
  std::strcpy(settings.header.identity, identity);
  EXPECT_TRUE(platform::WritePathField(settings.folder, folder));
  return settings;
}

void StoreFolder(const QString& folder) {
  test::WriteFile(ConfigPath("reader.cfg"), frame::ToBytes(SettingsFor(folder)));
}

QByteArray Bytes(const std::vector<float>& samples) {
  return platform::BytesOf(samples).toByteArray();
}

/// The real program on a stored folder, worked by the keyboard. The focus rests on the play button.
class RunningReader {
 public:
  RunningReader() {
    desktop_.Focus(process_.Id());
    desktop_.Press("Tab Tab Tab Tab");
  }

  void PlayOrPause() const { desktop_.Press("space"); }
  void PressOnSlider(const QString& keys) const { desktop_.Press("shift+Tab " + keys + " Tab"); }
  void Close() {
    process_.Signal(SIGTERM);
    EXPECT_EQ(process_.WaitForExit(), 0);
  }

 private:
  const test::Desktop desktop_;
  Process process_{"Reader"};
};

/// Reads along with playback until the channels have reached that time.
void ReadUntil(test::Client& client, std::initializer_list<int> channels, double time_s) {
  ASSERT_TRUE(WaitFor([&] {
    for (const int channel : channels) client.NumFileUsed(channel);
    return client.PointAllInfo().ReaderCommand != server::PlaybackCommand::kStart &&
           std::ranges::all_of(channels, [&](int channel) { return client.CurrentTime(channel) >= time_s; });
  }));
}

TEST(Reader, AnotherProcessReadsTheRecordExactlyAndThenLiveChannelsAgain) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  const QString folder = MakeRecord("record", R"(
channel(1, 'noise\nFRQ 25000\nFORMAT f2', np.random.default_rng(1).standard_normal(50000).astype('<f4'))
channel(2, 'counts\nFRQ 1000\nFORMAT i\nABSVOLT 0.001\nDC 0.5', np.full(2000, 1000, '<i2'))
)");
  StoreFolder(folder);
  test::Client client;
  const QString live_name = client.Commentary(0);
  RunningReader reader;
  client.WaitForChannel("counts");
  client.NumFileUsed(1);
  reader.PlayOrPause();
  ReadUntil(client, {0, 1}, 2);
  EXPECT_TRUE(Bytes(client.ReadAt(0, 2, 50'000)) == test::ReadFile(folder + "sig0001.ana"));
  EXPECT_THAT(client.ReadAt(1, 2, 2000), testing::Each(testing::FloatEq(1.5)));
  reader.Close();
  EXPECT_THAT(client.ReadNext(client.WaitForChannel(live_name), 100), testing::Each(testing::FloatNear(1000, 0.2f)));
}

TEST(Reader, SeeksPausesAndGoesOnWithTheNextRecord) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  MakeDatedRecord("day/later", " 2:00:00.000");
  ReaderSettings settings = SettingsFor(MakeRecord("day/first", R"(
for n in (1, 2): channel(n, 'ramp\nFRQ 100\nFORMAT f2\nDATE 03-03-2013\nSTART 1:00:00', np.arange(3000, dtype='<f4'))
)"));
  settings.continuous = 1;
  test::WriteFile(ConfigPath("reader.cfg"), frame::ToBytes(settings));
  const RunningReader reader;
  test::Client client;
  const server::ServerInfoS& server = client.PointAllInfo();
  client.WaitForChannel("ramp");

  reader.PressOnSlider("End Next");  // 90 %.
  ASSERT_TRUE(WaitFor([&] { return client.CurrentTime(0) == 27 && server.playback_busy == 0; }));
  EXPECT_THAT(client.ReadAt(0, 27, 2), testing::ElementsAre(2698, 2699));

  reader.PlayOrPause();
  EXPECT_THAT(client.ReadAt(0, 27.5, 2), testing::ElementsAre(2748, 2749));
  reader.PlayOrPause();
  ASSERT_TRUE(WaitFor([&] { return server.reader_paused != 0; }));
  const double paused_s = client.CurrentTime(0);
  EXPECT_FALSE(WaitFor([&] { return client.NumFileUsed(0) == 0 && client.CurrentTime(0) > paused_s + 0.15; },
                       std::chrono::milliseconds(500)));

  reader.PlayOrPause();
  EXPECT_TRUE(WaitFor([&] { return client.NumFileUsed(0) == 0 && client.Commentary(0) == "day/later"; }));
  client.WaitUntil(0, 1);
}

TEST(Reader, AsksBeforeItCutsOffAnotherProgramsOutputUnlessThePanelStartsIt) {
  const test::RigModule module{.inputs = {test::Dc(0)}, .dac_outputs = 1, .trace = test::ScratchPath("trace")};
  const test::Rig rig(module);
  StoreFolder(MakeDatedRecord("own", " 1:00:00.000"));
  constexpr int kSetValue = 17, kOn = 255;
  test::HostedProgram regulator("Regulator");
  regulator.SetParam(kSetValue, 1000);
  regulator.SetParam(kOn, 0);
  const auto least_volts = [trace = test::Trace(module)](double from_s, double to_s) {
    return dsp::MinMax(trace.OutputBetween(0, from_s, to_s).volts).min;
  };
  const auto is_driven = [&] { return least_volts(test::TraceClock() - 0.5, test::TraceClock()) > 3.2; };
  ASSERT_TRUE(WaitFor(is_driven));

  const test::Desktop desktop;
  const double start_s = test::TraceClock();
  test::RemoteWindow refused("Reader");
  refused.Press("Отмена");
  EXPECT_EQ(refused.process().WaitForExit(), 0);
  test::RunEventsFor(std::chrono::seconds(2));
  EXPECT_GT(least_volts(start_s, test::TraceClock()), 3.2);

  test::Client client;
  {
    test::RemoteWindow agreed("Reader");
    agreed.Press("OK");
    client.WaitForChannel("own");
  }
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  client.WaitForNoChannel("own");
  const Process from_panel("Reader", {"-qx"});
  EXPECT_TRUE(WaitFor([&] { return client.PointAllInfo().ReaderMode == server::PlaybackMode::kPlayback; }));
}

TEST(Reader, NarrowspecShowsTheRecordedToneWithItsChannelsCorrection) {
  constexpr int kLines = 8;
  constexpr int kSpectrum = 7;
  const test::Rig rig({.inputs = {test::Sine(500, 1)}});
  const QString correction = test::WriteFile(test::ScratchPath("ось X.dtu"), "Файл поправки\nГц\t дБ\n0 6\n10000 6\n");
  StoreFolder(MakeRecord("record", QString(R"(
tone = 2 ** 0.5 * np.sin(2 * np.pi * 2000 * np.arange(1200000) / 20000)
channel(1, 'tone\nFRQ 20000\nFORMAT f2\nMAXLEVEL 10\nREFER 0.001\nAFCH %1', tone.astype('<f4'))
)")
                                       .arg(correction)));
  const RunningReader reader;
  test::Client().WaitForChannel("tone");
  test::HostedProgram narrowspec("narrowspec");
  narrowspec.SetParam(kLines, 2000);
  narrowspec.SetParam(kSpectrum, 0);
  reader.PlayOrPause();

  const std::vector<float> levels_db = narrowspec.NextResult(kSpectrum);
  ASSERT_FALSE(levels_db.empty());
  const auto peak = std::ranges::max_element(levels_db);
  EXPECT_EQ((peak - levels_db.begin()) * 10'000.0 / levels_db.size(), 2000);
  EXPECT_NEAR(*peak, 66, 0.01);
}

TEST(Reader, PlaysWhatAKilledRecorderLeft) {
  constexpr int kSecondBytes = 100'000;
  const test::Rig rig({.inputs = {test::Ramp()}});
  test::Client client;
  for (server::ChanParamS& input : client.PointAllInfo().ChanParam) {
    ASSERT_TRUE(platform::WritePathField(input.AFCH, "/поправки/ось X.dtu"));
  }
  test::WriteFile(ConfigPath("writer.cfg"), "<Writer><Duration>1000</Duration><Preamble>0</Preamble></Writer>");
  Process writer("writer", {"autostart"});
  const auto samples_path = [] { return CPathctlCtrl::Pathctl(pathctl::kDirSignal) + "sig0001.ana"; };
  ASSERT_TRUE(WaitFor([&] { return QFileInfo(samples_path()).size() >= kSecondBytes; }));
  EXPECT_EQ(Process("Reader").WaitForExit(), 0) << "the player does not start beside the recorder";
  writer.Kill();

  const RunningReader reader;
  reader.PlayOrPause();
  ASSERT_TRUE(WaitFor([&] { return client.PointAllInfo().ReaderCommand == server::PlaybackCommand::kPlaying; }));
  ReadUntil(client, {0}, 1);
  EXPECT_EQ(client.AFCH(0), "/поправки/ось X.dtu");
  EXPECT_TRUE(Bytes(client.ReadAt(0, 1, 25'000)) == test::ReadFile(samples_path()).left(kSecondBytes));
}

TEST(Reader, ObeysThePanelKeepsItsFolderAndEndsWithTheServer) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  const QString folder = MakeDatedRecord("own", " 1:00:00.000");
  test::Client client;
  const QString live_name = client.Commentary(0);
  test::Panel panel;
  Process reader("Reader");
  ASSERT_TRUE(panel.Attach(reader.Id()));
  EXPECT_EQ(Process("Reader").WaitForExit(), 0) << "a second copy ends at once";
  const std::uint32_t activation = platform::RegisterWindowMessage("QelPanel_WRITER_OR_READER");
  EXPECT_NE(panel.Send({activation}), activation) << "and does not bring the player forward";

  panel.SendSettings(frame::ToBytes(SettingsFor(folder)));
  panel.SendSettings(frame::ToBytes(SettingsFor(MakeDatedRecord("foreign", ""), "writer.exe")));
  panel.SendSettings(frame::ToBytes(SettingsFor(MakeDatedRecord("cut", ""))).left(400));
  panel.SendSettings(frame::ToBytes(SettingsFor("")));
  client.WaitForChannel("own");
  reader.Signal(SIGTERM);
  EXPECT_EQ(reader.WaitForExit(), 0);
  client.WaitForChannel(live_name);

  Process again("Reader");
  client.WaitForChannel("own");
  ::kill(static_cast<pid_t>(test::ProcessesInHome("acqserver").at(0)), SIGKILL);
  EXPECT_EQ(again.WaitForExit(), 0);
}

}  // namespace
}  // namespace qelora::reader
