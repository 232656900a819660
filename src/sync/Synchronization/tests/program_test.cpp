#include <gmock/gmock.h>

#include <QClipboard>
#include <QJsonDocument>
#include <QJsonObject>
#include <QTabWidget>
#include <QTest>
#include <mutex>

#include "activex/xychart/xychart_ctrl.h"
#include "nmea.h"
#include "platform/registry.h"
#include "platform/serial/ports.h"
#include "platform/text.h"
#include "recording/reader/main_dialog.h"
#include "recording/writer/tests/records.h"
#include "server/pathctl/pathctl.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/serial/serial_peer.h"
#include "support/wire.h"
#include "sync/Synchronization/main_dialog.h"
#include "sync/Synchronization/tables.h"

QELORA_INSTRUMENT_SCENARIO(
    Synchronization, .settings_file = "synchronization01.cfg", .block_size = 2260, .copy_data_code = 0,
    .family = qelora::frame::Family::kFrame, .probe = {1172, 7},
    .set_up = []() -> std::shared_ptr<void> { return std::make_shared<qelora::test::SerialPeer>("COM1"); });

namespace qelora::synchronization {
namespace {

using test::WaitFor;
using test::WaitForText;

test::RigModule TimedModule(const QString& keys, int serial = 4242) {
  return {.serial = serial, .inputs = {test::Ramp()}, .more_keys = keys};
}

struct SyncWindow : test::RunningDialog<CSynchronizationDlg> {
  QWidget& operator[](const char* name) const { return test::Control(*this, name); }
  void Choose(const char* name, int index) const { test::Choose(test::Control<QComboBox>(*this, name), index); }
  QString Cell(int row, int column) const { return devices.item(row, column)->text(); }
  bool IsGreen(int row) const { return devices.item(row, CDeviceTable::kName)->background() == QColor(0xC0FFC0); }

  /// At its left end, where a check box is.
  void ClickCell(int row, int column) const {
    const QRect cell = devices.visualItemRect(devices.item(row, column));
    QTest::mouseClick(devices.viewport(), Qt::LeftButton, {}, {cell.left() + 8, cell.center().y()});
  }

  [[nodiscard]] bool WaitForStatus(const QString& start) const {
    return WaitFor([&] { return test::TextOf((*this)["status"]).startsWith(start); });
  }

  CDeviceTable& devices = test::Control<CDeviceTable>(*this, "devices");
};

TEST(Synchronization, WithoutASourceItSaysSoAndEnds) {
  // With this key the machine's own ports do not count, and its value names none.
  platform::RegistryKey(platform::Hive::kLocalMachine, platform::kSerialPortsKey).Write("none", "");
  const test::Rig rig(TimedModule({}));
  EXPECT_EQ(test::Process("Synchronization").WaitForExit(), 0);
  EXPECT_EQ(test::CountInJournal("Отсутствуют устройства, доступные для синхронизации"), 1);
}

TEST(Synchronization, AReceiverSevenSecondsBehindSetsTheClock) {
  const test::Rig rig(TimedModule(R"("gps": {"offset": -7})"));
  test::Client client;
  test::Process program("Synchronization");
  ASSERT_TRUE(WaitFor([&] { return client.GetShiftGPS() >= 7 && client.GetShiftGPS() <= 7.7; }));
  EXPECT_EQ(test::Process("Synchronization").WaitForExit(), 0) << "a second copy ends at once";
  std::optional<qint64> behind_s;
  ASSERT_TRUE(WaitFor([&] {
    for (const platform::EventRecord& entry : platform::ReadEvents(100)) {
      const QDateTime time = QDateTime::fromString(entry.text.section("установка часов на ", 1), Qt::ISODateWithMs);
      if (time.isValid()) behind_s = time.secsTo(QDateTime::currentDateTime());
    }
    return behind_s.has_value();
  }));
  EXPECT_THAT(*behind_s, testing::AllOf(testing::Ge(6), testing::Le(10)));
}

TEST(Synchronization, ShowsLogsAndForwardsAReceiverOnceItsRateIsRight) {
  std::mutex mutex;
  QByteArray forwarded;
  const test::SerialPeer output("COM4", [&](const QByteArray& bytes) {
    const std::scoped_lock lock(mutex);
    forwarded += bytes;
    return QByteArray();
  });
  const test::Rig rig(TimedModule(R"("gps": {"baud": 19200, "satellites": 5, "glonass": 3})"));
  SyncWindow window;
  window.ClickCell(0, CDeviceTable::kOutput);
  window.Choose("output_port", 1);
  EXPECT_EQ(window.Cell(0, CDeviceTable::kOutput), "COM4");
  const QString log = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirSignal) + "GPSData_Simulated ADC_4242.log";
  ASSERT_TRUE(WaitFor([&] { return test::ReadFile(log).size() > 600; }));
  for (const char* display : {"time", "position", "status"}) EXPECT_EQ(test::TextOf(window[display]), "");

  window.Choose("baud", 2);
  ASSERT_TRUE(window.WaitForStatus("Спутники 8 (8), Сдвиг   0."));
  const QTableWidget& satellites = test::Control<QTableWidget>(window, "satellites");
  EXPECT_EQ(satellites.horizontalHeaderItem(1)->text(), "Simulated ADC №4242");
  EXPECT_THAT(satellites.item(7, 1)->text().toStdString(), testing::MatchesRegex("PRN = 67, SNR = [0-9]+ дБ"));
  EXPECT_EQ(satellites.item(8, 1)->text(), "");
  window.Choose("coord_system", 1);
  EXPECT_TRUE(WaitForText(window["position"], "Коорд. 55°00.00', 37°00.11'"));
  test::Click(window["position"]);
  EXPECT_THAT(QGuiApplication::clipboard()->text().toStdString(), testing::MatchesRegex("Коорд. 55°00.00'. 37°00.11'"));
  test::Control<QTabWidget>(window, "pages").setCurrentIndex(1);
  ASSERT_TRUE(WaitFor([&] { return test::NumberIn(window["points"]) >= 3; }));
  EXPECT_EQ(test::Control<xychart::CXychartCtrl>(window, "wander").NumPoints(), test::NumberIn(window["points"]));
  EXPECT_THAT(test::TextOf(window["mean_longitude"]).toStdString(), testing::StartsWith("37°0.1099"));

  const int full_height = window.height();
  test::Click(window["expand"]);
  EXPECT_TRUE(WaitFor([&] { return window.height() == full_height - 248; }));

  // Between two seconds, when all that was sent has arrived.
  QString shown_time;
  ASSERT_TRUE(WaitFor([&] {
    const std::scoped_lock lock(mutex);
    shown_time = window.Cell(0, CDeviceTable::kTime);
    return forwarded.right(40).contains("VTG") && platform::FromAnsi(forwarded).toUtf8() == test::ReadFile(log);
  }));
  const QString copy = test::WriteFile(test::ScratchPath("copy"), test::ReadFile(log));
  test::Process judge("/bin/sh", {"-c", "gpsdecode < \"$0\" | grep TPV | tail -1", copy});
  const QJsonObject fix = QJsonDocument::fromJson(judge.ReadLine().toUtf8()).object();
  EXPECT_EQ(QDateTime::fromString(fix["time"].toString(), Qt::ISODate).toLocalTime().toString("dd.MM.yyyy HH:mm:ss"),
            shown_time);
  EXPECT_EQ(std::pair(fix["lat"].toDouble(), fix["lon"].toDouble()), std::pair(55.0, 37.0));
}

TEST(Synchronization, TakesAReceiverAtASerialPort) {
  enum Sky { kClear, kCovered, kDead };
  std::atomic<Sky> sky = kClear;
  std::optional<test::SerialPeer> receiver;
  receiver.emplace("COM7", [&sky, sent_ms = qint64{0}](const QByteArray&) mutable {
    const qint64 now_ms = QDateTime::currentMSecsSinceEpoch();
    if (now_ms - sent_ms < 100 || sky == kDead) return QByteArray();
    sent_ms = now_ms;
    return sky == kClear ? ReceiverSecond(now_ms / 1000 - 7) : SecondWithoutFix(now_ms / 1000 - 7);
  });
  const test::Rig rig(TimedModule(R"("gps": {})"));
  SyncWindow window;
  window.ClickCell(0, CDeviceTable::kNumber);
  EXPECT_EQ(window.devices.item(0, CDeviceTable::kNumber)->checkState(), Qt::Checked) << "a module stays an input";
  for (const Qt::Key key : {Qt::Key_Up, Qt::Key_Down, Qt::Key_Down}) QTest::keyClick(&window.devices, key);
  EXPECT_EQ(window.devices.SelectedRow(), 1);
  EXPECT_FALSE(window.IsGreen(1));

  window.ClickCell(1, CDeviceTable::kNumber);
  window.ClickCell(1, CDeviceTable::kRecord);
  EXPECT_EQ(window.settings().port_input[6], 1);
  EXPECT_EQ(window.Cell(0, CDeviceTable::kRecord) + '|' + window.Cell(1, CDeviceTable::kRecord), "|+");
  EXPECT_TRUE(window.WaitForStatus("Спутники 2 (3), Сдвиг   7."));
  EXPECT_TRUE(window.IsGreen(1));
  EXPECT_TRUE(WaitFor([] { return test::CountInJournal("установка часов на") > 0; }));

  EXPECT_NE(test::TextOf(window["position"]), "");
  sky = kCovered;
  EXPECT_TRUE(WaitForText(window["position"], ""));
  EXPECT_FALSE(window.IsGreen(1));
  EXPECT_NE(test::TextOf(window["time"]), "");
  sky = kDead;
  EXPECT_TRUE(WaitForText(window["time"], "") && WaitForText(window["status"], ""));
  sky = kClear;
  EXPECT_TRUE(WaitFor([&] { return window.IsGreen(1); }));
  receiver.reset();
  EXPECT_TRUE(WaitFor([&] { return !window.IsGreen(1); }));
}

TEST(Synchronization, ShowsNothingOldOfAModuleWithAReceiverAndAClock) {
  const auto station = [](int baud) {
    const QString keys = R"("network": "ready", "gps": {"baud": %1}, "ptp": {})";
    return test::RigModule{.type = 19, .rate_hz = 1000, .inputs = {test::Ramp()}, .more_keys = keys.arg(baud)};
  };
  const test::Rig rig(station(9600));
  SyncWindow window;
  ASSERT_TRUE(window.WaitForStatus("Спутники"));
  const QTableWidget& satellites = test::Control<QTableWidget>(window, "satellites");
  EXPECT_TRUE(WaitFor([&] { return satellites.item(0, 1)->text() != ""; }));
  rig.Rewrite(station(19200));
  EXPECT_TRUE(WaitForText(window["status"], ""));
  EXPECT_EQ(satellites.item(0, 1)->text(), "");
  EXPECT_NE(test::TextOf(window["time"]), "") << "its clock goes on";
  rig.UnplugAll();
  EXPECT_TRUE(WaitForText(window["time"], ""));
  rig.Rewrite(station(9600));
  EXPECT_TRUE(window.WaitForStatus("Спутники"));
  EXPECT_TRUE(WaitFor([&] { return test::TextOf(window["time"]) != ""; }));
}

TEST(Synchronization, ShowsNothingOldOfAClockThatIsGone) {
  const test::RigModule early = TimedModule(R"("ptp": {"offset_ns": 1500})", 1);
  const test::RigModule late = TimedModule(R"("ptp": {"offset_ns": -250})", 2);
  const test::Rig rig({early, late});
  SyncWindow window;
  ASSERT_TRUE(WaitForText(window["position"], "Макс. сдвиг 1.500 мкс"));
  rig.Rewrite(late);
  for (const char* display : {"time", "position", "status"}) EXPECT_TRUE(WaitForText(window[display], "")) << display;
  QTest::keyClick(&window.devices, Qt::Key_Down);
  EXPECT_TRUE(WaitForText(window["position"], "Макс. сдвиг -0.250 мкс"));
}

TEST(Synchronization, ARowStaysWithItsModuleWhenAnotherOfItsTypeTakesThatOnesPlace) {
  const auto timed = [](int serial, int satellites, int offset_s) {
    const QString keys = R"("gps": {"satellites": %1, "offset": %2}, "ptp": {"offset": %2})";
    return TimedModule(keys.arg(satellites).arg(offset_s), serial);
  };
  const test::Rig rig({timed(1, 4, 0), timed(2, 5, -7)});
  SyncWindow window;
  ASSERT_TRUE(window.WaitForStatus("Спутники 4 (4), Сдвиг   0."));
  rig.Rewrite({timed(2, 5, -7), timed(1, 6, 0)});
  EXPECT_TRUE(window.WaitForStatus("Спутники 6 (6), Сдвиг   0."));
  EXPECT_TRUE(window.IsGreen(0) && window.IsGreen(1));
  rig.Rewrite(timed(2, 5, -7));
  EXPECT_TRUE(WaitForText(window["time"], ""));
  EXPECT_FALSE(window.IsGreen(0));
  EXPECT_TRUE(window.IsGreen(1));
  EXPECT_EQ(test::CountInJournal("установка часов на"), 0) << "that one is not the recorded source";
}

/// Waits for a restart on a whole second other than `earlier_s`, and for the ramps of so many modules from that moment.
double ExpectTimedStart(test::Client& client, double earlier_s, int modules, int clock_offset_s) {
  constexpr int kAdvanceS = 5;
  double start_s = 0;
  EXPECT_TRUE(WaitFor([&] {
    start_s = client.GetStartTime();
    return start_s != earlier_s && start_s == std::floor(start_s) && client.CurrentTime(0) == 0;
  }));
  const auto module_time_s = [&] { return QDateTime::currentMSecsSinceEpoch() / 1000.0 + clock_offset_s; };
  EXPECT_THAT(start_s - module_time_s(), testing::AllOf(testing::Gt(1), testing::Le(kAdvanceS)));
  EXPECT_TRUE(WaitFor([&] { return client.CurrentTime(0) > 0; }));
  EXPECT_GE(module_time_s(), start_s);
  for (int channel = 0; channel < modules; ++channel) EXPECT_EQ(client.ReadAt(channel, 0.01, 250).front(), 0);
  EXPECT_TRUE(WaitFor([&] { return client.enaGPSync(-1) == 0; })) << "later restarts are not timed";
  return start_s;
}

TEST(Synchronization, PtpModulesStartTogetherOnceAllAreSynchronised) {
  const test::RigModule master = TimedModule(R"("ptp": {"role": "master", "synchronised": false, "offset": -900})", 1);
  const test::Rig rig({master, TimedModule(R"("ptp": {"synchronised": false, "offset_ns": -1250})", 2)});
  test::Client client;
  const double first_start_s = client.GetStartTime();
  SyncWindow window;
  test::Click(window["sync"]);
  ASSERT_TRUE(WaitFor([&] { return client.PointAllInfo().gps_satellites == 256; })) << "the master has taken the time";
  EXPECT_EQ(window.Cell(0, CDeviceTable::kPtp) + window.Cell(1, CDeviceTable::kPtp), "MS");
  EXPECT_EQ(test::TextOf(window["status"]), "Сдвиг 0.000 мкс");
  EXPECT_EQ(test::TextOf(window["position"]), "Макс. сдвиг -1.250 мкс");
  client.WaitSeconds(0, 1.2);
  EXPECT_EQ(client.GetStartTime(), first_start_s);

  rig.Rewrite({master, TimedModule(R"("ptp": {})", 2)});
  ExpectTimedStart(client, first_start_s, 2, 0);
  EXPECT_EQ(test::CountInJournal("установка часов на"), 0);

  rig.Rewrite(master);
  ASSERT_TRUE(WaitFor([&] { return !window.IsGreen(1); }));
  rig.Rewrite({master, TimedModule(R"("ptp": {})", 2)});
  EXPECT_TRUE(WaitFor([&] { return window.IsGreen(1); }));
}

TEST(Synchronization, AStoredRequestArmsAGpsModuleAndAgainWhenItIsBack) {
  const test::RigModule module = TimedModule(R"("gps": {"offset": 3})");
  const test::Rig rig(module);
  test::Client client;
  SyncSettings stored;
  stored.sync_enabled = 1;
  test::WriteFile(pathctl::ConfigPath("synchronization01.cfg"), frame::ToBytes(stored));
  const double first_start_s = client.GetStartTime();
  const test::Process program("Synchronization");
  const double start_s = ExpectTimedStart(client, first_start_s, 1, 3);

  rig.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return client.Kind(0) != server::ChannelKind::kAdc || client.Commentary(0) == "Demo 1"; }));
  rig.Rewrite(module);
  ExpectTimedStart(client, start_s, 1, 3);
}

TEST(Synchronization, AReceiverBehindAUsbDriverIsReadAndArmsItsModule) {
  const test::CommandTrace trace;
  const test::Rig rig(test::OnUsb(
      {.type = 17, .bits = 32, .inputs = {test::Ramp()}, .more_keys = R"("gps": {"offset": 3, "baud": 19200})"},
      trace.Key()));
  test::Client client;
  const double first_start_s = client.GetStartTime();
  SyncWindow window;
  window.Choose("baud", 2);
  ASSERT_TRUE(window.WaitForStatus("Спутники 8 (8), Сдвиг  -2."));
  const auto is_setup = [](const QByteArray& command) {
    return command.startsWith(QByteArray::fromHex("0603 0000 00000000 0100 004B 0000"));
  };
  EXPECT_TRUE(std::ranges::any_of(trace.Commands(), is_setup));
  test::Click(window["sync"]);
  ExpectTimedStart(client, first_start_s, 1, 3);
}

TEST(Synchronization, PtpModulesBehindUsbDriversStartTogether) {
  test::RigModule master = TimedModule(R"("ptp": {"role": "master", "synchronised": false, "offset": -900})", 1);
  master.type = 14;
  const test::Rig rig({test::OnUsb(master), test::OnUsb(TimedModule(R"("ptp": {})", 2))});
  test::Client client;
  const double first_start_s = client.GetStartTime();
  SyncWindow window;
  test::Click(window["sync"]);
  ExpectTimedStart(client, first_start_s, 2, 0);
  EXPECT_EQ(window.Cell(0, CDeviceTable::kPtp) + window.Cell(1, CDeviceTable::kPtp), "MS");
}

TEST(Synchronization, ARecordHoldsItsSentencesAndShowsThemWhenPlayed) {
  const test::Rig rig(TimedModule(R"("gps": {"latitude": -12.5, "glonass": 9, "offset": -0.3})"));
  SyncWindow window;
  ASSERT_TRUE(window.WaitForStatus("Спутники 17 (17)"));
  writer::WriteConfig("<Duration>10</Duration>");
  QString folder;
  {
    const test::Process recorder("writer", {"autostart"});
    folder = writer::WaitForRecords(1).front();
  }
  const QByteArrayList lines = test::ReadFile(folder + "GPSData.log").split('\n');
  ASSERT_GE(lines.size(), 30);
  QString last_time;
  // The record may begin and end within a sentence.
  for (const QByteArray& line : lines.mid(1, lines.size() - 2)) {
    EXPECT_EQ(line + '\n', Nmea(line.mid(1, line.size() - 5)));
    if (line.startsWith("$GNGGA")) last_time = QTime::fromString(line.mid(7, 6), "HHmmss").toString();
  }

  rig.Rewrite(TimedModule(R"("gps": {"offset": 100})"));
  ASSERT_TRUE(WaitForText(window["position"], "Коорд. 55°00.00', 37°00.00'"));
  const test::Process clocks("clockview");  // Nor must that one hold playback up.
  ASSERT_TRUE(test::Panel().Attach(clocks.Id()));
  test::RunningDialog<reader::CReaderDlg> player;
  test::ChooseFile([&] { test::Click(test::Control(player, "choose")); }, folder + "sig0001.anp");
  ASSERT_TRUE(WaitFor([&] { return window.port().GroupName(0).startsWith("Files from"); }));
  test::Click(test::Control(player, "play"));
  EXPECT_TRUE(WaitFor([&] { return test::TextOf(window["time"]).endsWith(last_time); }));
  EXPECT_EQ(test::TextOf(window["position"]), "Коорд. -12°30.00', 37°00.00'");
  EXPECT_TRUE(test::TextOf(window["status"]).endsWith("(17), Сдвиг 0.000 с"));
  EXPECT_EQ(window.Cell(0, CDeviceTable::kTime), "") << "the module is not read";
}

}  // namespace
}  // namespace qelora::synchronization
