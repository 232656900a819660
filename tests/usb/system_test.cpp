// The host among the system's services: the USB itself, logind and the desktop.

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusUnixFileDescriptor>
#include <QDBusVirtualObject>
#include <QDir>
#include <QMap>
#include <algorithm>
#include <csignal>

#include "links/helpers.h"
#include "platform/file_descriptor.h"
#include "platform/folders.h"
#include "qxadc/qxadc.h"
#include "support/client/measuring.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

/// A USB of its own, and the real host on it.
class MockedBus : public testing::Test {
 protected:
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a sanitizer must be the first library loaded, and so must umockdev's";
#endif
    const QString folder = ScratchPath("bus");
    QDir().mkpath(folder);
    bus_.emplace("/usr/bin/env", QStringList{kPreload, "TMPDIR=" + folder, QELORA_BUS_PEER});
    root_ = bus_->ReadLine();
    ASSERT_FALSE(root_.isEmpty());
  }

  /// Without the right of root to open every file.
  void StartHost() {
    QStringList arguments{kPreload, "UMOCKDEV_DIR=" + root_};
    if (::geteuid() == 0)
      arguments << "/usr/bin/setpriv"
                << "--bounding-set=-dac_override";
    arguments << platform::InstallFolder() + "qxhost";
    host_.emplace("/usr/bin/env", arguments);
    ASSERT_TRUE(WaitFor([] { return QFile::exists(platform::RuntimePath("QxHost.socket")); }));
  }

  void Plug(int address, int product, int serial) {
    Plug(address, product, OnUsb({.type = 14, .serial = serial, .inputs = {Sine(kToneHz, 1), Dc(0)}}));
  }

  void Plug(int address, int product, const RigModule& module) {
    Tell(QString("plug %1 %2 %3")
             .arg(address)
             .arg(product)
             .arg(WriteFile(ScratchPath("module.json"), RigText({module}))));
  }

  void Tell(const QString& command) {
    bus_->WriteLine(command);
    ASSERT_EQ(bus_->ReadLine(), "0");
  }

  static constexpr char kPreload[] = "LD_PRELOAD=libumockdev-preload.so.0";
  std::optional<Process> bus_;
  QString root_;
  std::optional<Process> host_;
};

TEST_F(MockedBus, AModuleComesMeasuresAndGoes) {
  StartHost();
  Client client;
  Plug(5, 0x3820, 500);  // An interface board.
  Plug(2, 0x1A4, 501);
  ASSERT_TRUE(WaitFor([] { return CountInJournal("01A4") == 1; }));
  EXPECT_EQ(CountInJournal("UsbProducts"), 1);

  Plug(3, 14, 502);
  ASSERT_TRUE(WaitFor([&] { return client.TypeAdc(0) == 14 && client.QuanChan() == 2; }));
  client.WaitSeconds(0, 0.05);
  ExpectTone(client, 0);

  Tell("unplug 3");
  ASSERT_TRUE(WaitFor([] { return qxadc::QxOpen(14, 0) == qxadc::kNotReady; }));
  Plug(4, 14, 503);
  int serial = 0;
  ASSERT_TRUE(WaitFor([&] { return qxadc::QxGetSerialNumberDSP(14, 0, &serial) == qxadc::kOk; }));
  EXPECT_EQ(serial, 503);
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Serial 503") == 1; }));
  EXPECT_TRUE(host_->IsRunning());
}

TEST_F(MockedBus, WhatIsThereIsListedBeforeTheFirstUserOrJournalled) {
  Plug(2, 14, 501);
  Plug(3, 12, 502);  // Not with Nerva's pipes.
  StartHost();
  EXPECT_EQ(qxadc::QxOpen(14, 0), qxadc::kOk);
  EXPECT_EQ(CountInJournal("не удаётся открыть модуль Tuvi (USB 001/003)"), 1);
  qxadc::QxClose(14, 0);
}

TEST_F(MockedBus, WhatCannotBeOpenedIsJournalledWithTheReason) {
  Plug(2, 14, 501);
  Tell("occupy 2");
  Plug(3, 15, 502);
  ASSERT_TRUE(QFile::setPermissions(root_ + "/dev/bus/usb/001/003", {}));
  StartHost();
  EXPECT_EQ(qxadc::QxOpen(14, 0), qxadc::kNotReady);
  EXPECT_EQ(CountInJournal("Tezo (USB 001/002): он занят другой программой"), 1);
  EXPECT_EQ(CountInJournal("Tyle (USB 001/003): нет прав доступа. Скопируйте 70-qelora.rules"), 1);
}

TEST_F(MockedBus, ASilentRinnaAtFullSpeedStartsAfterAResetOfItsPort) {
  StartHost();
  Client client;
  Plug(2, 18,
       OnUsb({.type = 18, .rate_hz = 2'500, .bits = 32, .inputs = {Sine(kToneHz, 1)}},
             R"("speed": "full", "silent": true)"));
  ASSERT_TRUE(WaitFor([&] { return client.TypeAdc(0) == 18; }));
  client.WaitSeconds(0, 0.05);
  ExpectTone(client, 0);
}

TEST_F(MockedBus, AModuleThatTalksNonsenseHarmsNeitherTheHostNorTheOtherModule) {
  StartHost();
  Client client;
  Plug(2, 9, OnUsb({.type = 9, .bits = 20, .inputs = {Sine(kToneHz, 0.5)}}));
  Plug(3, 14, 502);
  ASSERT_TRUE(WaitFor([&] { return client.TypeAdc(0) == 9 && client.TypeAdc(client.QuanChan() - 1) == 14; }));
  Tell("scramble 3");
  qxadc::DeviceInfoBlock block{};
  double rate_hz = 0;
  for (int call = 0; call < 40; ++call) {
    qxadc::QxGetInfo(14, 0, &block);
    qxadc::QxSetFreqADC(14, 0, 1'000 + 400 * call, &rate_hz);
    qxadc::AdcPutInfo(14, 0, &block);
    call % 2 == 0 ? qxadc::AdcStart(14, 0) : qxadc::AdcStop(14, 0);
  }
  EXPECT_TRUE(host_->IsRunning());
  Tell("unplug 3");
  ASSERT_TRUE(WaitFor([&] { return client.Kind(client.QuanChan() - 1) == dataport::ChannelKind::kGone; }));
  client.WaitSeconds(0, 0.1);
  ExpectTone(client, 0, 0.5);
}

/// A module that plays until it is told to stop.
class MockedLoudspeaker : public MockedBus {
 protected:
  void SetUp() override {
    MockedBus::SetUp();
    if (IsSkipped()) return;
    StartHost();
    Plug(2, 14, OnUsb({.type = 14, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 200'000}, trace_.Key()));
    ASSERT_TRUE(WaitFor([] { return qxadc::QxOpen(14, 0) == qxadc::kOk; }));
  }

  const CommandTrace trace_;
};

TEST_F(MockedLoudspeaker, StopsWithItsStarter) {
  OtherUser starter(14, 0);
  ASSERT_EQ(starter.Ask("play"), 0);
  ExpectStop({&trace_, 1}, [&] { starter.Kill(); });
}

TEST_F(MockedLoudspeaker, StopsWithTheServer) {
  Process writer("client_peer");
  writer.WriteLine("dac 0");
  ASSERT_EQ(writer.ReadLine(), "0");
  Client client;
  client.WaitSeconds(client.WaitForChannel("Sig_1_1"), 0.1);
  ExpectStop({&trace_, 1}, [] { ::kill(ProcessesInHome("acqserver").at(0), SIGKILL); });
}

TEST_F(MockedLoudspeaker, StopsWithItsHost) {
  OtherUser starter(14, 0);
  ASSERT_EQ(starter.Ask("play"), 0);
  RunEventsFor(std::chrono::seconds(1));
  ExpectStop({&trace_, 1}, [this] { host_->Kill(); });
  EXPECT_TRUE(WaitFor([] { return qxadc::QxOpen(14, 0) == qxadc::kOk; }));
}

/// A module with a power supply of its own, and a program that has switched two of its lines on.
class MockedHeater : public MockedBus {
 protected:
  void SetUp() override {
    MockedBus::SetUp();
    if (IsSkipped()) return;
    StartHost();
    Plug(2, 17, OnUsb({.type = 17, .rate_hz = 25'000, .bits = 32, .inputs = {Dc(1)}}, trace_.Key()));
    ASSERT_TRUE(WaitFor([] { return qxadc::QxOpen(17, 0) == qxadc::kOk; }));
    ASSERT_EQ(user_.emplace(17, 0).Ask("lines 5"), 0);
    EXPECT_EQ(Lines(), 5);
  }

  int Lines() const { return WordAt(trace_.Commands().back(), 220); }

  const CommandTrace trace_;
  std::optional<OtherUser> user_;
};

TEST_F(MockedHeater, GoesOffWhenItsHostWasKilled) {
  RunEventsFor(std::chrono::seconds(1));
  host_->Kill();
  EXPECT_TRUE(WaitFor([] { return CountInJournal("цифровые выходы выключены") == 1; }));
  EXPECT_EQ(Lines(), 0);
}

TEST_F(MockedHeater, GoesOffWhenItIsPluggedInAgain) {
  Tell("unplug 2");
  ASSERT_TRUE(WaitFor([] { return qxadc::QxOpen(17, 0) == qxadc::kNotReady; }));
  Tell("return 3 17 2");
  ASSERT_TRUE(WaitFor([] { return qxadc::QxOpen(17, 0) == qxadc::kOk; }));
  EXPECT_EQ(Lines(), 0);
  EXPECT_EQ(CountInJournal("цифровые выходы выключены"), 1);
}

TEST_F(MockedBus, AHeaterThatWasUnpluggedInUseIsOffAtTheNextStart) {
  const CommandTrace trace;
  StartHost();
  Plug(2, 17, OnUsb({.type = 17, .rate_hz = 25'000, .bits = 32, .inputs = {Dc(1)}}, trace.Key()));
  std::optional<OtherUser> user(std::in_place, 17, 0);
  ASSERT_TRUE(WaitFor([&] { return user->Ask("lines 5") == qxadc::kOk; }));
  Tell("unplug 2");
  ASSERT_TRUE(WaitFor([&] { return user->Ask("open") == qxadc::kNotReady; }));
  user.reset();
  ASSERT_TRUE(host_->WaitForExit());
  Tell("return 3 17 2");
  StartHost();
  EXPECT_EQ(user.emplace(17, 0).Ask("open"), qxadc::kOk);
  EXPECT_EQ(WordAt(trace.Commands().back(), 220), 0);
}

/// Hands out delay locks and keeps the computer awake, on a bus of its own, which the programs started after it take
/// for the system's and the desktop's.
class StandInLogind : public QDBusVirtualObject {
 public:
  StandInLogind() {
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", address_.toUtf8());
    qputenv("DBUS_SESSION_BUS_ADDRESS", address_.toUtf8());
    EXPECT_TRUE(bus_.registerVirtualObject(kPath, this) && bus_.registerService("org.freedesktop.login1"));
    EXPECT_TRUE(bus_.registerVirtualObject(kPortal, this) && bus_.registerService("org.freedesktop.portal.Desktop"));
    EXPECT_TRUE(bus_.registerVirtualObject(kGnome, this) && bus_.registerService("org.gnome.SessionManager"));
  }
  ~StandInLogind() override {
    qunsetenv("DBUS_SYSTEM_BUS_ADDRESS");
    qputenv("DBUS_SESSION_BUS_ADDRESS", kNoBus);
    bus_.unregisterObject(kPath);
    bus_.unregisterObject(kPortal);
    bus_.unregisterObject(kGnome);
    QDBusConnection::disconnectFromBus(bus_.name());
  }

  bool IsLocked() const {
    pollfd lock{lock_.Get(), POLLIN, 0};
    return lock_ && ::poll(&lock, 1, 0) == 0;
  }

  /// As the real ones, while the program is there that has asked both the portal and GNOME for it.
  bool KeepsAwake() const {
    return keeps_awake_for_.size() == 2 && std::ranges::all_of(keeps_awake_for_, [this](const QString& program) {
             return bus_.interface()->isServiceRegistered(program).value();
           });
  }

  void PrepareForSleep(bool falls_asleep) {
    bus_.send(QDBusMessage::createSignal(kPath, "org.freedesktop.login1.Manager", "PrepareForSleep") << falls_asleep);
  }

 private:
  static constexpr char kPath[] = "/org/freedesktop/login1";
  static constexpr char kPortal[] = "/org/freedesktop/portal/desktop";
  static constexpr char kGnome[] = "/org/gnome/SessionManager";

  QString introspect(const QString&) const override { return {}; }
  bool handleMessage(const QDBusMessage& call, const QDBusConnection&) override {
    const QVariantList arguments = call.arguments();
    const bool is_for_portal = call.interface() == "org.freedesktop.portal.Inhibit" && arguments.value(1) == 4u;
    const bool is_for_gnome = call.path() == kGnome && call.signature() == "susu" && arguments.value(3) == 4u;
    if (is_for_portal || is_for_gnome) {
      return QMetaObject::invokeMethod(this, [this, call] { keeps_awake_for_[call.path()] = call.service(); });
    }
    int ends[2];
    if (call.member() != "Inhibit" || arguments.value(0) != "sleep" || arguments.value(3) != "delay" ||
        ::pipe2(ends, O_CLOEXEC) != 0) {
      return false;
    }
    QDBusUnixFileDescriptor holders_end;
    holders_end.giveFileDescriptor(ends[1]);
    QMetaObject::invokeMethod(this, [this, own_end = ends[0]] { lock_ = platform::FileDescriptor(own_end); });
    return bus_.send(call.createReply(QVariant::fromValue(holders_end)));
  }

  Process daemon_{"/usr/bin/dbus-daemon",
                  {"--session", "--nofork", "--print-address", "--address=unix:dir=" + platform::RuntimeFolder()}};
  const QString address_ = daemon_.ReadLine();
  QDBusConnection bus_ = QDBusConnection::connectToBus(address_, "logind");
  platform::FileDescriptor lock_;
  QMap<QString, QString> keeps_awake_for_;  ///< By the path that was asked.
};

TEST(Sleep, TheModuleStopsBeforeItAndMeasuresWithItsSettingsAfterIt) {
  StandInLogind logind;
  const CommandTrace trace;
  const Rig rig(OnUsb({.type = 17, .rate_hz = 25'000, .bits = 32, .inputs = {Sine(kToneHz, 1)}}, trace.Key()));
  ASSERT_EQ(qxadc::QxSetNextAmplifyADC(17, 0, 0, 2), qxadc::kOk);
  ASSERT_EQ(qxadc::QxSetBitDigOutput(17, 0, 3), qxadc::kOk);
  Client client;
  client.WaitSeconds(0, 0.05);
  ASSERT_TRUE(WaitFor([&] { return logind.IsLocked() && logind.KeepsAwake(); }));

  logind.PrepareForSleep(true);
  ASSERT_TRUE(WaitFor([&] { return !logind.IsLocked(); }));
  const std::vector<QByteArray> before = trace.Commands();
  EXPECT_EQ(WordAt(before.end()[-3], 4), 0xFFFF);
  EXPECT_EQ(WordAt(before.back(), 0), 0);
  RunEventsFor(std::chrono::milliseconds(300));
  EXPECT_EQ(trace.Commands().size(), before.size()) << "the server's restart must not reach a module that is to sleep";

  logind.PrepareForSleep(false);
  ASSERT_TRUE(WaitFor([&] { return WordAt(trace.Commands().back(), 4) == 1; }));
  const std::vector<QByteArray> after = trace.Commands();
  EXPECT_EQ(WordAt(after[before.size() + 1], 188), 2) << "it starts up anew";
  EXPECT_EQ(WordAt(after.back(), 188), 4);
  EXPECT_EQ(WordAt(after.back(), 40), 2);
  client.WaitSeconds(0, 0.05);
  ExpectTone(client, 0);
  int lines = -1;
  EXPECT_EQ(qxadc::QxGetDigOutput(17, 0, &lines), qxadc::kOk);
  EXPECT_EQ(lines, 0) << "nobody has controlled meanwhile what hangs on them";
  EXPECT_TRUE(WaitFor([&] { return logind.IsLocked(); }));
  EXPECT_TRUE(logind.KeepsAwake());
}

TEST(Sleep, ModulesOnLinksStopBeforeItAndAreStartedAgainByTheirUsers) {
  StandInLogind logind;
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1"), CommandTrace("2")};
  const Rig rig(
      {OnEthernet(
           {.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 10'000},
           OwnAddress(), traces[0].Key()),
       OnEthernet({.type = 14, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 25'000}, OwnAddress(1),
                  traces[1].Key()),
       OnBluetooth({.type = 10, .rate_hz = 5'000, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 10'000},
                   traces[2].Key())});
  const auto sleep = [&] {
    ASSERT_TRUE(WaitFor([&] { return logind.IsLocked(); }));
    const auto begin = std::chrono::steady_clock::now();
    logind.PrepareForSleep(true);
    ASSERT_TRUE(WaitFor([&] { return !logind.IsLocked(); }));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2));
    std::vector<std::size_t> before;
    for (const CommandTrace& trace : traces) {
      const QByteArray last = trace.Commands().back();
      EXPECT_THAT((std::vector{WordAt(last, 0), WordAt(last, 4), WordAt(last, 6), WordAt(last, 220)}),
                  testing::ElementsAre(18, 0xFFFF, 0xFFFF, 0));
      before.push_back(trace.Commands().size());
    }
    RunEventsFor(std::chrono::milliseconds(500));
    for (int n = 0; n < 3; ++n) EXPECT_EQ(traces[n].Commands().size(), before[n]) << n;
    logind.PrepareForSleep(false);
  };
  OtherUser users[]{{19, 67}, {14, 67}, {10, 0}};
  for (OtherUser& user : users) ASSERT_EQ(user.Ask("lines 5") | user.Ask("play"), 0);
  sleep();
  for (OtherUser& user : users) EXPECT_TRUE(WaitFor([&] { return user.Ask("play") == 0; }));

  Client client;
  client.WaitSeconds(0, 0.05);
  sleep();
  client.WaitSeconds(0, 0.05);
  EXPECT_TRUE(client.WaitForLevel("Sig_1_1", 100, 1000, 0.5));
  EXPECT_EQ(CountInJournal("не запускается"), 0);
}

}  // namespace
}  // namespace qelora::test
