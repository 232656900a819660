#include <csignal>

#include "formats/signal_header.h"
#include "platform/folders.h"
#include "platform/text.h"
#include "recording/writer/main_dialog.h"
#include "records.h"
#include "server/shared/server_info.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/desktop.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/sound.h"
#include "support/stepped_clock.h"

namespace qelora::writer {
namespace {

using pathctl::CPathctlCtrl;
using test::Process;
using test::WaitFor;

const test::RigModule kRamp{.inputs = {test::Ramp()}};

/// The folder of the running record, once its first channel has so many samples.
QString WaitForRunningRecord(qint64 samples) {
  QString folder;
  EXPECT_TRUE(WaitFor([&] {
    folder = CPathctlCtrl::Pathctl(pathctl::kDirSignal);
    return SampleCount(folder + "sig0001.ana") >= samples;
  }));
  return folder;
}

TEST(Writer, RecordsARampWholeWithItsHeader) {
  const test::Rig rig({kRamp, {.serial = 7, .rate_hz = 25, .inputs = {test::Ramp()}}});
  WriteConfig("<Duration>10</Duration><Preamble>2</Preamble>");
  Process writer("writer", {"autostart"});
  const QString folder = WaitForRecords(1).front();

  test::Client client;
  const int fast = client.Frequency(0) > client.Frequency(1) ? 0 : 1;
  const QString fast_pair = folder + QString("sig000%1.").arg(fast + 1);
  const QString slow_pair = folder + QString("sig000%1.").arg(2 - fast);
  EXPECT_EQ(QFileInfo(fast_pair + "ana").size(), 1'000'000);
  EXPECT_EQ(RampBreaks({fast_pair + "ana"}), 0);
  EXPECT_EQ(SampleCount(slow_pair + "ana"), 250);
  EXPECT_EQ(RampBreaks({slow_pair + "ana"}), 0);

  const QStringList lines = platform::FromAnsi(test::ReadFile(fast_pair + "anp")).split("\r\n");
  ASSERT_EQ(lines.size(), 19 + 1);
  EXPECT_EQ(lines[0], client.Commentary(fast));
  EXPECT_EQ(lines[4], "FRQ  25000.000000");
  EXPECT_TRUE(lines[9].endsWith(".000"));
  EXPECT_EQ(lines[11], QString("CHANNEL %1\tTypeAdc 15\tNumberAdc %2\tSerial 4242\tGroupName %3")
                           .arg(fast + 1)
                           .arg(client.NumDSP(fast))
                           .arg(client.GroupName(fast)));
  EXPECT_EQ(lines[14], "CONVERT " + client.Conversion(fast));
}

TEST(Writer, RecordsOfASeriesJoinOrOverlapByThePreamble) {
  const test::Rig rig({.rate_hz = 5000, .inputs = {test::Ramp()}});
  test::HostedProgram writer("writer");
  const auto send = [&](Command command, double value = 0) { writer.SetParam(static_cast<int>(command), value); };
  send(Command::kDuration, 2);
  send(Command::kPreamble, 0);
  send(Command::kContinuous, 1);
  send(Command::kStart);
  const QStringList joined = WaitForRecords(2);
  EXPECT_EQ(RampBreaks({joined[0] + "sig0001.ana", joined[1] + "sig0001.ana"}), 0);
  EXPECT_EQ(writer.NextResult(kRecordStopped), std::vector{0.0f});

  send(Command::kDuration, 3);
  send(Command::kPreamble, 1);
  QStringList folders = WaitForRecords(4);
  while (SampleCount(folders.back() + "sig0001.ana") != 15'000) folders = WaitForRecords(folders.size() + 1);
  const std::vector<float> before = Samples(folders[folders.size() - 2] + "sig0001.ana");
  const std::vector<float> after = Samples(folders.back() + "sig0001.ana");
  EXPECT_TRUE(std::equal(before.end() - 5000, before.end(), after.begin()));
}

TEST(Writer, NamesAStartByTheComputersClockHoweverFarAModulesOwnHasStrayed) {
  const test::Rig rig(kRamp);
  test::Client client;
  client.WaitSeconds(0, 0.5);
  WriteConfig("<Duration>1</Duration><Preamble>0</Preamble>");
  const auto state = server::SharedState::Open();
  auto& time_zero_s = state->ledger().time_zero_uptime_s;
  int records = 0;
  for (const double gained_s : {20, -60}) {
    time_zero_s = time_zero_s + gained_s;
    ASSERT_TRUE(WaitFor([&] { return std::abs(client.StartTimeByClock(0) - client.StartTimeByClock()) > 15; }));
    Process writer("writer", {"autostart"});
    const QString record = WaitForRunningRecord(1) + "sig0001.";
    const QDateTime now = QDateTime::currentDateTime();
    WaitForRecords(++records);
    EXPECT_NEAR(formats::SignalHeader::Read(record + "anp")->Start()->secsTo(now), 1, 2);
  }
}

TEST(Writer, AStoppedRecordHoldsAllChannelsHoweverFarApartTheirClocksAre) {
  const test::Rig rig(kRamp);
  test::Client client;
  client.WaitSeconds(0, 0.5);
  const auto state = server::SharedState::Open();
  auto& time_zero_s = state->ledger().time_zero_uptime_s;
  time_zero_s = time_zero_s - 300;  // The module's clock has lost so much.
  constexpr int kRateHz = 100;
  test::Publisher punctual("punctual", kRateHz);
  auto published = static_cast<std::int64_t>(client.WorkingTime() * kRateHz);
  punctual.Skip(published);
  const auto publish = [&] {
    const auto count = static_cast<std::int64_t>(client.WorkingTime() * kRateHz) - published;
    if (count > 0) punctual.Append(std::vector<float>(count, 1));
    published += count;
    return true;
  };
  ASSERT_TRUE(WaitFor([&] { return publish() && client.StartTimeByClock(0) - client.StartTimeByClock() > 250; }));

  test::HostedProgram writer("writer");
  const auto send = [&](Command command, double value = 0) { writer.SetParam(static_cast<int>(command), value); };
  send(Command::kPreamble, 0);
  send(Command::kDuration, 1000);
  send(Command::kChannel, client.WaitForChannel("punctual") + 1);
  send(Command::kStart);
  QString folder;
  ASSERT_TRUE(WaitFor([&] {
    publish();
    folder = CPathctlCtrl::Pathctl(pathctl::kDirSignal);
    return SampleCount(folder + "sig0001.ana") >= 75'000;
  }));
  send(Command::kStop);
  WaitForRecords(1);
  const std::vector<float> samples = Samples(folder + "sig0002.ana");
  EXPECT_NEAR(static_cast<double>(samples.size()) / kRateHz, SampleCount(folder + "sig0001.ana") / 25'000.0, 1);
  EXPECT_LT(std::ranges::count_if(samples, [](float sample) { return std::isnan(sample); }), kRateHz);
  EXPECT_EQ(formats::SignalHeader::Read(folder + "sig0001.anp")->Start(),
            formats::SignalHeader::Read(folder + "sig0002.anp")->Start());
}

TEST(Writer, ThePreambleReachesBackAndAKilledRecordPlays) {
  const test::Rig rig(kRamp);
  test::Client client;
  client.WaitUntil(0, 4.5);
  WriteConfig("<Duration>1000</Duration><Preamble>3</Preamble>");
  const double launched_s = client.CurrentTime(0);
  Process writer("writer", {"autostart"});
  const QString folder = WaitForRunningRecord(50'000);
  const double seen_s = client.WorkingTime();
  writer.Kill();

  const auto header = formats::SignalHeader::Read(folder + "sig0001.anp");
  const double start_s = header->Start()->toSecsSinceEpoch() - client.GetStartTime();
  EXPECT_GT(start_s, launched_s - 3 - 1.1);
  EXPECT_LT(start_s, seen_s - 3 + 1.1);

  server::ServerInfoS& info = client.PointAllInfo();
  ASSERT_TRUE(platform::WritePathField(info.ReaderFolder, folder));
  info.ReaderMode = server::PlaybackMode::kEnter;
  ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kPlayback; }));
  info.ReaderCommand = server::PlaybackCommand::kStart;
  ASSERT_TRUE(WaitFor([&] { return info.ReaderCommand != server::PlaybackCommand::kStart; }));
  const std::vector<float> played = client.ReadAt(0, 1, 25'000);
  EXPECT_TRUE(std::equal(played.begin(), played.end(), Samples(folder + "sig0001.ana").begin()));
  EXPECT_EQ(RampBreaks({folder + "sig0001.ana"}), 0);
}

TEST(Writer, TheDesktopsKeysMakeARecordWithItsNotesAndGpsLog) {
  const test::Rig rig(kRamp);
  const test::FileSound sound;
  const test::Desktop desktop;
  test::Client client;
  Process writer("writer");
  ASSERT_TRUE(test::Panel().Attach(writer.Id()));
  desktop.Press("Num_Lock ctrl+F1");
  const QString folder = WaitForRunningRecord(1);
  client.PutDataGPS("$GPRMC,1\r\n");
  desktop.Press("ctrl+F3 ctrl+F5");
  EXPECT_TRUE(WaitFor([&] { return QFileInfo(folder + "inf1.wav").size() > 44; }));
  EXPECT_TRUE(WaitFor([&] { return test::ReadFile(folder + "inf1.txt").startsWith("\xEF\xBB\xBF"); }));
  EXPECT_TRUE(WaitFor([&] { return test::ReadFile(folder + "GPSData.log") == "$GPRMC,1\r\n"; }));
  desktop.Press("ctrl+F4 ctrl+F2");
  EXPECT_EQ(WaitForRecords(1), QStringList{folder});
}

TEST(Writer, ARecordWhoseFolderIsDeletedMeanwhileIsToldOf) {
  const test::Rig rig(kRamp);
  Process writer("writer", {"autostart"});
  QDir(WaitForRunningRecord(1)).removeRecursively();
  writer.Signal(SIGTERM);
  EXPECT_EQ(writer.WaitForExit(), 0);
  EXPECT_EQ(test::CountInJournal("удалены или перемещены"), 1);
}

TEST(Writer, ARestartOfTheModulesRepeatsNoSample) {
  const test::Rig rig({.inputs = {test::Ramp()}, .dac_outputs = 1});
  WriteConfig("<Duration>1000</Duration><Preamble>0</Preamble>");
  Process writer("writer", {"autostart"});
  const QString folder = WaitForRunningRecord(25'000);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  const qint64 before = SampleCount(folder + "sig0001.ana");
  ASSERT_TRUE(WaitFor([&] { return SampleCount(folder + "sig0001.ana") > before + 25'000; }));
  writer.Signal(SIGTERM);
  EXPECT_EQ(writer.WaitForExit(), 0);
  // A record that ends late reaches past the restart, where the ramp begins again at 0. A repeat goes on elsewhere.
  EXPECT_THAT(SamplesAfterRampBreaks({folder + "sig0001.ana"}),
              testing::AnyOf(testing::IsEmpty(), testing::ElementsAre(0)));
}

/// Where a file's pulses begin, in seconds.
std::vector<double> Pulses(const QString& path, double rate_hz) {
  const std::vector<float> samples = Samples(path);
  std::vector<double> begins_s;
  for (std::size_t n = 1; n < samples.size(); ++n) {
    if (!(samples[n - 1] > 500) && samples[n] > 500) begins_s.push_back(n / rate_hz);
  }
  return begins_s;
}

TEST(Writer, SamplesBeforeAndAfterPausesLieAtOneTimeHoweverFarTheClocksHadDriftedApart) {
  constexpr double kRateHz = 1000;
  const QStringList pulses = {test::Gated(test::Dc(1), 0.5, 0.1, 2)};
  const test::Rig rig({{.serial = 1, .rate_hz = kRateHz, .inputs = pulses, .more_keys = R"("drift": -50000)"},
                       {.serial = 2, .rate_hz = kRateHz, .inputs = pulses, .dac_outputs = 1}});
  test::Client client;
  client.WaitSeconds(0, 20);
  {
    dataport::CDataportCtrl
        generator;  // The modules pause when it takes the output, and again when it gives that back.
    ASSERT_EQ(generator.ConnectDac(0), 0);
    client.WaitSeconds(0, 0.5);
  }
  client.WaitSeconds(0, 1);
  WriteConfig("<Duration>8</Duration><Preamble>5</Preamble>");
  const Process writer("writer", {"autostart"});
  const QString folder = WaitForRecords(1).front();
  const std::vector<double> slow_s = Pulses(folder + "sig0001.ana", kRateHz);
  const std::vector<double> exact_s = Pulses(folder + "sig0002.ana", kRateHz);
  constexpr std::size_t kFewest = 3;
  ASSERT_GE(std::min(slow_s.size(), exact_s.size()), kFewest);
  for (std::size_t pulse = 0; pulse < kFewest; ++pulse) EXPECT_NEAR(slow_s[pulse], exact_s[pulse], 0.2) << pulse;
}

TEST(Writer, ARecordBeginsAtTheButtonAndBearsTheClocksTimeWhateverStepsItMade) {
  const test::SteppedClock clock;
  constexpr int kRateHz = 2500;
  const test::Rig rig({.rate_hz = kRateHz, .inputs = {test::Ramp()}});
  test::Client client;
  test::HostedProgram writer("writer");
  const auto send = [&](Command command, double value = 0) { writer.SetParam(static_cast<int>(command), value); };
  send(Command::kDuration, 2);
  send(Command::kPreamble, 1);
  client.WaitUntil(0, 2);
  int records = 0;
  for (const int step_s : {-3600, 3600, 20}) {
    SCOPED_TRACE(step_s);
    clock.Set(step_s);
    const double before_s = client.CurrentTime(0);
    send(Command::kStart);
    const QString folder = WaitForRecords(++records).back();
    const double after_s = client.CurrentTime(0);

    // The ramp tells where the record lies: it is on a whole second, and no other one nearby has the same value.
    const std::vector<float> samples = Samples(folder + "sig0001.ana");
    ASSERT_EQ(samples.size(), 2 * kRateHz);
    int begin_s = static_cast<int>(before_s) - 1;
    while (begin_s + 2 <= after_s && client.ReadAt(0, begin_s + 2, 2 * kRateHz) != samples) ++begin_s;
    ASSERT_LE(begin_s + 2, after_s);
    EXPECT_LT(begin_s, before_s + 10);
    const QDateTime start = formats::SignalHeader::Read(folder + "sig0001.anp").value().Start().value();
    EXPECT_NEAR(start.toSecsSinceEpoch(), client.GetStartTime() + begin_s + step_s, 1.01);
  }
}

/// The program on a small disk that only it, and the test through `Root`, can see.
class SmallDisk : public testing::Test {
 protected:
  void SetUp() override {
    if (Process("/usr/bin/unshare", {"-rm", "mount", "-t", "tmpfs", "none", base_}).WaitForExit() != 0) {
      GTEST_SKIP() << "this user may not mount in a namespace of their own";
    }
    CPathctlCtrl::QelLetPath(pathctl::kDirSignal, base_);
  }

  void Start(const QString& size, const QString& fill) {
    const QString script = R"(mount -t tmpfs -o size=%1 none "$0" && cd "$0" &&
        put() { mkdir $1 && head -c $2 /dev/zero > $1/sig0001.ana; } && %2 && echo ready && exec "$1" autostart)";
    writer_.emplace("/usr/bin/unshare", QStringList{"-rm", "sh", "-c", script.arg(size, fill), base_,
                                                    platform::InstallFolder() + "writer"});
    ASSERT_EQ(writer_->ReadLine(), "ready");
  }
  QString Root() const { return QString("/proc/%1/root").arg(writer_->Id()); }

  const QString base_ = test::ScratchPath("disk/");
  const test::Rig rig_{kRamp};
  test::Client client_;
  std::optional<Process> writer_;
};

TEST_F(SmallDisk, ASeriesDeletesTheOldestRecordAndNothingElse) {
  WriteConfig("<Duration>2</Duration><Preamble>0</Preamble><Continuously>1</Continuously>");
  test::WriteFile(ConfigPath("writer_single_records.cfg"), (base_ + "s190101_000000\n").toUtf8());
  const QString results = QDir::cleanPath(CPathctlCtrl::Pathctl(pathctl::kDirResult) + "..") + "/s200101_000000";
  QDir().mkpath(results);
  ASSERT_TRUE(formats::AppendToFolderList(ConfigPath(formats::kFolderListName), base_ + "s200101_000000/"));
  Start("20m", "put s190101_000000 1M && put s200101_000000 9M && put s210101_000000 1M && put results_old 8500K");
  EXPECT_TRUE(WaitFor([&] { return !QFile::exists(results); }));
  const QString folder = WaitForRecords(1).front();
  EXPECT_EQ(SampleCount(Root() + folder + "sig0001.ana"), 50'000);
  EXPECT_TRUE(WaitFor([&] { return !QFile::exists(Root() + base_ + "s200101_000000"); }));
  for (const char* kept : {"s190101_000000", "s210101_000000", "results_old"}) {
    EXPECT_TRUE(QFile::exists(Root() + base_ + kept + "/sig0001.ana")) << kept;
  }
}

TEST_F(SmallDisk, ASeriesDeletesNoRecordWhoseHardLinksHoldTheSpace) {
  WriteConfig("<Duration>2</Duration><Preamble>0</Preamble><Continuously>1</Continuously>");
  Start("20m",
        "put s200101_000000 9M && put s210101_000000 1M && put old 9500K && "
        "for r in s2*_000000; do ln $r/sig0001.ana old/$r; done");
  WaitForRecords(1);
  EXPECT_EQ(test::CountInJournal("Старые записи больше не удаляются"), 1);
  for (const char* kept : {"s200101_000000", "s210101_000000"}) {
    EXPECT_TRUE(QFile::exists(Root() + base_ + kept + "/sig0001.ana")) << kept;
  }
}

TEST_F(SmallDisk, ASingleRecordStopsReportsAndKeepsWhatWasWritten) {
  WriteConfig("<Duration>10</Duration><Preamble>0</Preamble>");
  Start("256k", "put s200101_000000 100K");
  const QString folder = WaitForRecords(1).front();
  const QString samples = Root() + folder + "sig0001.ana";
  EXPECT_TRUE(WaitFor([] { return test::CountInJournal("на диске нет места") == 1; }));
  EXPECT_GT(SampleCount(samples), 30'000);
  EXPECT_EQ(RampBreaks({samples}), 0);
  EXPECT_TRUE(QFile::exists(Root() + base_ + "s200101_000000/sig0001.ana"));
  EXPECT_EQ(test::ReadFile(ConfigPath("writer_single_records.cfg")), QDir::cleanPath(folder).toUtf8() + '\n');
}

TEST(Writer, ExchangesSettingsWithThePanelAndSavesThemAtTheEnd) {
  const test::Rig rig({.inputs = {test::Dc(1), test::Dc(2)}});
  test::Client client;
  const QString first = client.Commentary(0), second = client.Commentary(1);
  const auto utf16 = [](const QString& name) {
    return QByteArray(reinterpret_cast<const char*>(name.utf16()), 2 * name.size() + 2);
  };
  WriteConfig("<Duration>20</Duration><IgnoredChannels><IgnoredChannel>" + second +
              "</IgnoredChannel><IgnoredChannel>gone</IgnoredChannel></IgnoredChannels>");
  Process writer("writer");
  test::Panel panel;
  ASSERT_TRUE(panel.Attach(writer.Id()));
  EXPECT_EQ(Process("writer").WaitForExit(), 0) << "a second copy ends at once";
  const std::uint32_t activation = platform::RegisterWindowMessage("QelPanel_WRITER_OR_READER");
  EXPECT_EQ(panel.Send({activation}), activation);

  const platform::Message sent = panel.RequestSettings(77);
  auto header = frame::FromBytes<PanelHeader>(sent.data);
  EXPECT_EQ(sent.lparam, 3);
  EXPECT_STREQ(header.header.identity, "writer.exe");
  EXPECT_EQ(header.header.word, 77);
  EXPECT_EQ(header.duration_s, 20);
  EXPECT_EQ(sent.data.mid(header.names_offset), utf16(second));

  std::strcpy(header.header.identity, "WRITER.EXE");
  header.duration_s = 30;
  header.preamble_s = 99;
  header.continuous = 1;
  header.names_bytes = utf16(first).size();
  EXPECT_EQ(panel.SendSettings(frame::ToBytes(header) + utf16(first)), 1);
  std::strcpy(header.header.identity, "Reader.exe");
  header.duration_s = 40;
  EXPECT_EQ(panel.SendSettings(frame::ToBytes(header) + utf16(first)), 1);

  writer.Signal(SIGTERM);
  EXPECT_EQ(writer.WaitForExit(), 0);
  EXPECT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW));
  const Settings saved{.duration = "30", .preamble = "5", .continuous = true, .ignored_channels = {{first}}};
  EXPECT_EQ(LoadSettings(ConfigPath("writer.cfg")), saved);

  Process from_panel("writer", {"-qx"});
  ASSERT_TRUE(panel.Attach(from_panel.Id()));
  EXPECT_EQ(panel.Get<PanelHeader>().duration_s, 100);
  from_panel.Signal(SIGTERM);
  EXPECT_EQ(from_panel.WaitForExit(), 0);
  EXPECT_EQ(LoadSettings(ConfigPath("writer.cfg")), saved);
}

TEST(Writer, ObeysItsHostAndEndsWithTheServer) {
  const test::Rig rig({.inputs = {test::Dc(1), test::Ramp()}});
  test::HostedProgram writer("writer");
  const auto send = [&](Command command, double value = 0) { writer.SetParam(static_cast<int>(command), value); };
  writer.SetText(static_cast<int>(Command::kFolder), "/archive/run");
  send(Command::kStop);
  EXPECT_EQ(WaitForRecords(1).front(), "/archive/run/");
  EXPECT_EQ(writer.NextResult(kRecordStopped), std::vector{0.0f});

  for (const double channel : {-1.0, -2.0, 2.0, 0.0, 3.0, -1e30}) send(Command::kChannel, channel);
  send(Command::kStart);
  const QString folder = WaitForRunningRecord(5000);
  ::kill(test::ProcessesInHome("acqserver").at(0), SIGKILL);
  ASSERT_TRUE(WaitFor([&] { return !writer.IsRunning(); }));
  EXPECT_EQ(WaitForRecords(2).back(), folder);
  EXPECT_EQ(QDir(folder).entryList(QDir::Files), (QStringList{"sig0001.ana", "sig0001.anp"}));
  EXPECT_EQ(RampBreaks({folder + "sig0001.ana"}), 0);
  EXPECT_FALSE(QFile::exists(ConfigPath("writer.cfg")));
}

}  // namespace
}  // namespace qelora::writer
