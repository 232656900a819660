#include "sync/Synchronization/engine.h"

#include <gmock/gmock.h>

#include <QFile>
#include <random>

#include "nmea.h"
#include "platform/serial/serial_line.h"
#include "server/shared/server_info.h"
#include "support/fake_clock.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/serial/serial_peer.h"

namespace qelora::synchronization {
namespace {

using namespace std::chrono_literals;

constexpr std::int64_t kNoonS = 1'709'640'000;

/// An engine on a clock that stands at 2024-03-05 12:00:00 UTC until the test moves it.
struct EngineDesk {
  explicit EngineDesk(std::vector<SyncSourceRow> rows = {{.name = "COM1", .is_serial_port = true, .port_number = 1}})
      : engine(std::move(rows), test::ScratchPath("logs/"), port, clock) {
    engine.Apply(settings);
  }

  /// So many arrivals of one second's sentences at the serial port.
  void Receive(int times, std::int64_t time_s) {
    for (int count = 0; count < times; ++count) engine.TakePortBytes(0, ReceiverSecond(time_s));
  }

  [[nodiscard]] bool PollUntil(const std::function<bool()>& condition) {
    return test::WaitFor([&] {
      clock.Advance(1ms);
      engine.Poll();
      return condition();
    });
  }

  test::FakeClock clock;
  dataport::CDataportCtrl port;
  SyncSettings settings;
  Engine engine;
};

auto ClockRequests() {
  return test::CountInJournal("QELORA_DRY_RUN): установка часов на");
}

TEST(Engine, SetsTheComputersClockOnlyWithinItsBand) {
  const std::tuple<std::int64_t, std::chrono::milliseconds, bool> cases[] = {
      {-4, 0ms, false},      {-5, 0ms, false},    {-5, 500ms, true},   {7, 0ms, true},
      {-43'200, 0ms, false}, {43'199, 0ms, true}, {43'200, 0ms, false}};
  for (const auto& [ahead_s, late, sets] : cases) {
    SCOPED_TRACE(ahead_s);
    const auto before = ClockRequests();
    EngineDesk desk;
    desk.clock.Advance(late);
    desk.Receive(9, kNoonS + ahead_s);
    EXPECT_EQ(ClockRequests(), before);
    desk.Receive(2, kNoonS + ahead_s);
    EXPECT_EQ(ClockRequests() - before, sets);
    EXPECT_EQ(desk.port.GetShiftGPS(), late.count() / 1000.0 - ahead_s);
  }
  EXPECT_EQ(test::CountInJournal("2024-03-05T11:59:55.290Z"), 1);
}

TEST(Engine, OneTimeSetsTheClockOnce) {
  EngineDesk desk;
  desk.Receive(9, kNoonS - 7);
  for (int arrival = 0; arrival < 30; ++arrival) desk.engine.TakePortBytes(0, Nmea("GPVTG,0,T,,M,0,N,0,K"));
  EXPECT_EQ(ClockRequests(), 1);
}

TEST(Engine, AReceiverThatCountsFromMidnightUntilItsFirstFixSetsNoClock) {
  constexpr int kSinceMidnightS = 43'190;
  EngineDesk desk;
  desk.Receive(1, kNoonS);
  for (int arrival = 0; arrival < 20; ++arrival) {
    desk.engine.TakePortBytes(0, SecondWithoutFix(kNoonS - kSinceMidnightS));
  }
  EXPECT_EQ(ClockRequests(), 0);
  EXPECT_EQ(desk.port.PointAllInfo().gps_satellites, 0) << "the server would name its time zero by that receiver";
}

TEST(Engine, SentencesThatHaveWaitedSetNoClock) {
  EngineDesk desk;
  desk.Receive(9, kNoonS);
  desk.clock.Advance(30s);
  desk.Receive(3, kNoonS + 1);
  EXPECT_EQ(ClockRequests(), 0);
  EXPECT_EQ(desk.engine.Texts(0).status, "Спутники 2 (3), Сдвиг  29.000 с");
  EXPECT_EQ(desk.engine.Texts(0).position, "Коорд. -0°30.00', -71°00.00'");
}

TEST(Engine, AFixWithoutQualityIsNoReferenceAndAnotherSystemStartsAfresh) {
  EngineDesk desk({{.name = "module", .has_gps = true}});
  desk.engine.TakePortBytes(0, Nmea("GPGGA,120000,,,,,0,00,,,M,,M,,"));
  desk.Receive(3, kNoonS);
  const Wander& wander = desk.engine.State(0).wander;
  EXPECT_EQ(wander.x().size(), 3u);
  EXPECT_EQ(wander.latitude().Mean(), -0.5);
  desk.settings.coord_system = CoordSystem::kPz90;
  desk.engine.Apply(desk.settings);
  EXPECT_TRUE(wander.x().empty());
}

/// Real receivers' sentences, sound and broken. For each that pynmea2 reads and whose fields are numbers: its text, the
/// second of the day, the latitude and the longitude.
constexpr char kPackagedSentences[] = R"py(
import glob, re, sys, pynmea2
texts = [text for path in sorted(glob.glob('/usr/share/gocode/src/github.com/adrianmo/go-nmea/*_test.go'))
         for text in re.findall(r'"([$!][^"]*)"', open(path).read())]
open(sys.argv[1], 'wb').write(''.join(text + '\r\n' for text in texts).encode())
for text in texts:
    if not re.fullmatch(r'\$G[PLN](GGA|RMC),.*\*..', text): continue
    try:
        fix = pynmea2.parse(text, check=True)
        time = fix.timestamp
        print(text, time.hour * 3600 + time.minute * 60 + time.second, fix.latitude, fix.longitude)
    except (ValueError, AttributeError): pass
)py";

TEST(Engine, ReadsRealSentencesAsPynmea2DoesAndSurvivesTheRest) {
  const QString path = test::ScratchPath("packaged.nmea");
  const QStringList judged = test::RunPython(kPackagedSentences, {path}).split('\n', Qt::SkipEmptyParts);
  ASSERT_GE(judged.size(), 10);
  QByteArray noise(2000, 0);
  std::ranges::generate(noise, std::mt19937(1));
  test::Rig rig({.inputs = {test::Dc(0)}, .more_keys = R"("gps": {})"});
  EngineDesk desk(DiscoverSources());
  desk.settings.baud_rate[0] = 57600;
  desk.engine.Apply(desk.settings);
  const SourceState& state = desk.engine.State(0);
  int files = 0;
  const auto send = [&](const QByteArray& bytes) {
    const QString file = test::WriteFile(test::ScratchPath(QString::number(++files)), bytes);
    rig.Rewrite({.inputs = {test::Dc(0)}, .more_keys = QString(R"("gps": {"baud": 57600, "file": "%1"})").arg(file)});
  };

  send(test::ReadFile(path) + noise + Nmea("GPVTG,123.25,T,,M,0,N,0,K"));
  ASSERT_TRUE(desk.PollUntil([&] { return state.navigation.course_deg == 123.25; }));
  for (const QString& line : judged) {
    SCOPED_TRACE(qPrintable(line));
    const QStringList words = line.split(' ');
    const auto before = state.sentences;
    send(QByteArray(files, ' ') + words[0].toLatin1() + "\r\n");
    ASSERT_TRUE(desk.PollUntil([&] { return state.sentences > before; }));
    EXPECT_EQ(state.navigation.Time() % 86'400, words[1].toInt());
    EXPECT_NEAR(state.navigation.position.latitude_deg, words[2].toDouble(), 1e-9);
    EXPECT_NEAR(state.navigation.position.longitude_deg, words[3].toDouble(), 1e-9);
  }

  rig.Rewrite({.inputs = {test::Dc(0)}, .more_keys = R"("gps": {"baud": 57600, "satellites": 36, "glonass": 36})"});
  EXPECT_TRUE(
      desk.PollUntil([&] { return state.navigation.glonass_in_view == 36 && state.navigation.course_deg == 0; }));
  EXPECT_EQ(state.navigation.sat_in_view, 36);
  EXPECT_EQ(state.navigation.satellites.back().prn, 36);
}

TEST(Engine, AReceiverThatTellsNoTimeArmsNothing) {
  const test::Rig rig({.inputs = {test::Dc(0)}, .more_keys = R"("gps": {"baud": 4800})"});
  EngineDesk desk(DiscoverSources());
  desk.settings.sync_enabled = 1;
  desk.engine.Apply(desk.settings);
  for (int poll = 0; poll < 100; ++poll) {
    desk.clock.Advance(Engine::kPollPeriod);
    desk.engine.Poll();
  }
  EXPECT_EQ(desk.port.PointAllInfo().start_utc_time, 0u);
}

TEST(Engine, AStartThatIsWantedWhileARecordIsPlayedIsGivenAfterIt) {
  const test::Rig rig({.inputs = {test::Dc(0)}, .more_keys = R"("gps": {})"});
  EngineDesk desk(DiscoverSources());
  const server::ServerInfoS& info = desk.port.PointAllInfo();
  desk.settings.sync_enabled = 1;
  desk.engine.Apply(desk.settings);
  ASSERT_TRUE(desk.PollUntil([&] { return info.start_utc_time != 0; }));
  desk.settings.sync_enabled = 0;
  desk.engine.Apply(desk.settings);

  desk.port.PointAllInfo().start_utc_time = 0;
  desk.port.PointAllInfo().ReaderMode = server::PlaybackMode::kPlayback;
  desk.engine.OnFileMode(true);
  desk.settings.sync_enabled = 1;
  desk.engine.Apply(desk.settings);
  EXPECT_EQ(info.start_utc_time, 0u);
  desk.port.PointAllInfo().ReaderMode = server::PlaybackMode::kLive;
  desk.engine.OnFileMode(false);
  EXPECT_TRUE(desk.PollUntil([&] { return info.start_utc_time != 0; }));
}

TEST(Engine, AReceiverAtASerialPortThatFallsSilentWhileARecordIsPlayedShowsNoOldTime) {
  const test::SerialPeer receiver("COM1");
  EngineDesk desk(DiscoverSources());
  desk.settings.port_input = {1};
  desk.engine.Apply(desk.settings);
  desk.port.PointAllInfo().ReaderMode = server::PlaybackMode::kPlayback;
  desk.engine.OnFileMode(true);
  desk.Receive(1, kNoonS);
  desk.engine.Poll();
  const SourceState& state = desk.engine.State(0);
  EXPECT_TRUE(state.answered);
  EXPECT_EQ(state.texts.time, LocalTimeText(kNoonS));
  desk.clock.Advance(Engine::kOldestReference);
  desk.engine.Poll();
  EXPECT_FALSE(state.answered);
  EXPECT_EQ(state.texts.time, "");
}

TEST(SerialPorts, APortClosesWithItsLastUser) {
  const test::SerialPeer first("COM1"), second("COM2"), output("COM3");
  const std::vector<SyncSourceRow> rows = DiscoverSources();
  const auto is_taken = [&] { return !QSerialPort(rows.at(2).device).open(QIODevice::ReadWrite); };
  SerialPorts ports(rows, [](int, const QByteArray&) {});
  SyncSettings settings;
  settings.port_input = {1, 1, 1};
  settings.output_port = {3, 3, 3};
  ValidateSettings(settings, rows);
  EXPECT_EQ(settings.output_port[2], 0) << "no port is its own output";
  for (std::int32_t* use : {&settings.port_input[2], &settings.output_port[0], &settings.output_port[1]}) {
    ports.Apply(settings);
    EXPECT_TRUE(is_taken());
    *use = 0;
  }
  ports.Apply(settings);
  EXPECT_FALSE(is_taken());
}

TEST(SerialPorts, ATakenOrUnpluggedReceiverIsReadWhenItIsBack) {
  const QString device = test::ScratchPath("receiver");
  std::optional<test::SerialPeer> receiver;
  const auto plug_in = [&] {
    receiver.emplace("COM1", [](const QByteArray&) { return QByteArray("$"); });
    QFile::remove(device);
    QFile::link(DiscoverSources().front().device, device);
  };
  plug_in();
  std::vector<SyncSourceRow> rows = DiscoverSources();
  rows.front().device = device;
  qsizetype received = 0;
  SerialPorts ports(rows, [&](int, const QByteArray& bytes) { received += bytes.size(); });
  SyncSettings settings;
  settings.port_input = {1};
  auto other_program = platform::SerialLine::Open({"COM1", device}, 9600);
  ports.Apply(settings);
  EXPECT_FALSE(ports.IsReceiving(0));
  other_program.reset();
  ports.ReopenLost();
  ASSERT_TRUE(test::WaitFor([&] { return received > 0; }));

  receiver.reset();
  ASSERT_TRUE(test::WaitFor([&] { return !ports.IsReceiving(0); }));
  ports.ReopenLost();
  EXPECT_FALSE(ports.IsReceiving(0));
  plug_in();
  received = 0;
  ports.ReopenLost();
  EXPECT_TRUE(test::WaitFor([&] { return received > 0; }));
}

}  // namespace
}  // namespace qelora::synchronization
