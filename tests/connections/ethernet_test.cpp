// The Ethernet wizard and the tray server, on emulated firmware.

#include <xcb/xcb.h>

#include <QFile>
#include <QMenu>
#include <QSystemTrayIcon>
#include <array>
#include <csignal>
#include <memory>
#include <stdexcept>

#include "devices/common/list_files.h"
#include "devices/common/module_access.h"
#include "devices/ethbroker/main_dialog.h"
#include "platform/folders.h"
#include "platform/mutex_probe.h"
#include "platform/registry.h"
#include "server/pathctl/suite_files.h"
#include "support/client/measuring.h"
#include "support/desktop.h"
#include "support/instrument/hosted_program.h"
#include "support/journal.h"
#include "support/network.h"
#include "support/remote/remote_window.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

using namespace std::chrono_literals;
using devices::NetDeviceEntry;

RigModule WaitingMossa(int index, const QString& wire_keys = {}) {
  return OnEthernet({.type = 19, .serial = 501 + index, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(1)}},
                    OwnAddress(index), R"("open": false)" + (wire_keys.isEmpty() ? "" : ", " + wire_keys));
}

NetDeviceEntry Listed(int index, int type = 19) {
  return {.type = type, .address = OwnAddress(index)};
}

QString ListPath() {
  return pathctl::ConfigPath(devices::kBrokerListName);
}

void WriteList(const std::vector<NetDeviceEntry>& entries) {
  ASSERT_TRUE(devices::WriteBrokerList(ListPath(), entries));
}

void WriteSettings(const std::vector<NetDeviceEntry>& entries) {
  devices::WizardSettings settings{.count = static_cast<int>(entries.size())};
  std::ranges::copy(entries, settings.entries.begin());
  ASSERT_TRUE(devices::WriteWizardSettings(pathctl::ConfigPath(devices::kWizardSettingsName), settings));
}

devices::LinkFinder::Link LinkTo(int index) {
  return devices::LinkFinder().Find(Listed(index));
}

bool IsLinked(int index) {
  return LinkTo(index).state == qxadc::kLinkReady;
}

bool BrokerRuns() {
  return platform::IsMutexHeld(devices::kEthbrokerEvent);
}

void KillInHome(const QString& program) {
  for (const qint64 process : ProcessesInHome(program)) ::kill(static_cast<pid_t>(process), SIGKILL);
}

/// Has a module and a foreign host in a second network, each behind its own cable.
class CabledPeer : public Process {
 public:
  explicit CabledPeer(const RigModule& module)
      : Process("/usr/bin/unshare", {"-n", "sh", "-ec", kFarSide, "sh", platform::InstallFolder() + "wire_peer",
                                     WriteFile(ScratchPath("peer.json"), RigText({module}))}) {
    EXPECT_EQ(ReadLine(), "unshared");
    EXPECT_EQ(Process("/bin/sh", {"-ec", kNearSide, "sh", QString::number(Id())}).WaitForExit(), 0);
    WriteLine("cabled");
    EXPECT_EQ(ReadLine(), "ready");
  }

 private:
  static constexpr char kNearSide[] = R"(for n in 77 78; do
    ip link add near$n type veth peer name far$n netns $1; ip addr add 10.$n.0.1/24 dev near$n; ip link set near$n up
  done)";
  static constexpr char kFarSide[] = R"(echo unshared; read _
    ip link set far77 address 00:BD:67:13:00:01 up; ip addr add 10.77.0.2/24 dev far77
    ip link set far78 address 00:BD:68:13:00:01 up; ip addr add 10.78.0.2/24 dev far78
    exec "$@")";
};

void CheckBothHosts(RemoteWindow& wizard) {
  wizard.Type("count", "2");
  wizard.Press("count_label");
  wizard.Type("address0", "10.77.0.2");
  wizard.Type("address1", "10.78.0.2");
  wizard.Press("check0");
  EXPECT_TRUE(wizard.WaitForText("status0", "Ответ получен"));
  wizard.Press("check1");
  EXPECT_TRUE(wizard.WaitForText("status1", "Не отвечает!"));
}

TEST(EthernetWizard, AModuleOnACableIsIdentifiedActivatedAndMeasured) {
  constexpr char kInside[] = "QELORA_TEST_IN_OWN_NETWORK";
  if (!qEnvironmentVariableIsSet(kInside)) {
    if (!CanHaveOwnNetwork()) GTEST_SKIP() << kNoOwnNetwork;
    const QString name = testing::UnitTest::GetInstance()->current_test_info()->name();
    Process inside("/usr/bin/unshare",
                   InOwnNetwork({"env", QString(kInside) + "=1", QCoreApplication::applicationFilePath(),
                                 "--gtest_filter=*." + name}));
    EXPECT_EQ(inside.WaitForExit(4 * kPatience), 0) << qPrintable(inside.ReadAll());
    return;
  }
  const Rig no_modules{std::vector<RigModule>()};
  const CabledPeer peer(
      OnEthernet({.type = 19, .serial = 77, .rate_hz = 2'500, .bits = 32, .inputs = {Sine(kToneHz, 1)}}, "10.77.0.2"));
  constexpr char kNoEchoes[] = "net.ipv4.ping_group_range";
  {
    RemoteWindow unprivileged("/usr/bin/setpriv", {"--bounding-set=-net_raw", platform::InstallFolder() + "ethsetup"});
    CheckBothHosts(unprivileged);
    EXPECT_EQ(CountInJournal(kNoEchoes), 1);
  }
  ASSERT_EQ(Process("/bin/sh", {"-c", "ip neigh flush all"}).WaitForExit(), 0);
  RemoteWindow wizard("ethsetup");
  CheckBothHosts(wizard);
  wizard.Press("Активировать");
  ASSERT_TRUE(wizard.WaitForText("status0", "Подключен "));
  EXPECT_THAT(wizard.Text("status0")->toStdString(), testing::MatchesRegex("Подключен [A-Za-z]+ №77"));
  EXPECT_EQ(ReadFile(ListPath()), "19 67 60000 10000 10.77.0.2 1808\r\n");
  EXPECT_EQ(CountInJournal(kNoEchoes), 1);
  Client client;
  ExpectTone(client, client.WaitForChannel("Sig_1_1"));
}

TEST(TrayServer, CountsCorrectsTypesAndFollowsItsList) {
  const Rig rig({WaitingMossa(0), WaitingMossa(1), WaitingMossa(2)});
  ethbroker::CEthbrokerDlg broker;
  EXPECT_FALSE(broker.Start());
  WriteList({{}});
  EXPECT_FALSE(broker.Start());

  // Nothing listens at the first address, and the last one is listed twice.
  std::vector<NetDeviceEntry> list{Listed(3, 18), {.type = 19}, Listed(0, 14), Listed(1), Listed(1)};
  WriteList(list);
  ASSERT_TRUE(broker.Start());
  const auto* tray = broker.findChild<QSystemTrayIcon*>();
  const auto counts = [&](int count) {
    const QString tip = QString("ethbroker: Количество устройств в сети: %1").arg(count);
    return WaitFor([&] { return tray->toolTip() == tip; });
  };
  ASSERT_TRUE(counts(2));
  EXPECT_EQ(LinkTo(0).dsp, 69);
  EXPECT_EQ(LinkTo(1).dsp, 67);
  const QList<QAction*> modules = tray->contextMenu()->actions().first()->menu()->actions();
  ASSERT_EQ(modules.size(), 2);
  EXPECT_TRUE(modules[0]->text().endsWith(" №501 (" + OwnAddress(0) + ')')) << qPrintable(modules[0]->text());

  WriteList(list);
  EXPECT_FALSE(WaitFor([] { return !IsLinked(0) || !IsLinked(1); }, 3s)) << "the same list cuts nothing";
  rig.Rewrite({WaitingMossa(0), WaitingMossa(1, R"("down": true)"), WaitingMossa(2)});
  EXPECT_TRUE(counts(1));
  rig.Rewrite({WaitingMossa(0), WaitingMossa(1), WaitingMossa(2)});
  EXPECT_TRUE(counts(2));
  list.push_back(Listed(2));
  WriteList(list);
  EXPECT_TRUE(counts(3));
}

TEST(TrayServer, OutlivesWizardsAndSecondCopiesAndEndsOnRequest) {
  const Rig rig(WaitingMossa(0));
  WriteList({Listed(0), Listed(3)});
  WriteSettings({Listed(0, 14)});  // The wizard must find the link that the server has made under another type.
  const QByteArray list = ReadFile(ListPath());
  Process broker("ethbroker");
  ASSERT_TRUE(WaitFor([] { return IsLinked(0); }));
  Client client;
  const int channel = client.WaitForChannel("Sig_1_1");
  const double start_s = client.WaitSeconds(channel, 0.5);

  EXPECT_EQ(Process("ethbroker").WaitForExit(), 0);
  {
    RemoteWindow wizard("ethsetup");
    ASSERT_TRUE(wizard.WaitForText("status0", "Подключен "));
    wizard.CloseWindowOf("check0");
    EXPECT_EQ(wizard.process().WaitForExit(), 0);
  }
  EXPECT_EQ(ReadFile(ListPath()), list);
  WriteFile(ListPath() + ".new", list);
  ASSERT_EQ(std::rename(qPrintable(ListPath() + ".new"), qPrintable(ListPath())), 0);
  const double end_s = client.WaitSeconds(channel, 3);
  const std::vector<float> all =
      client.ReadAt(channel, end_s, static_cast<int>((end_s - start_s) * client.Frequency(channel)));
  EXPECT_EQ(std::ranges::count_if(all, [](float mv) { return std::abs(mv - 1000) > 1; }), 0);

  RemoteWindow wizard("ethsetup");
  wizard.Press("Деактивировать");
  EXPECT_EQ(broker.WaitForExit(), 0);
  client.WaitForNoChannel("Sig_1_1");
  ASSERT_TRUE(QFile::remove(ListPath()));
  EXPECT_EQ(Process("ethsetup").WaitForExit(), 0);
  EXPECT_FALSE(QFile::exists(ListPath())) << "a second wizard writes nothing";

  wizard.Press("only_checked");
  wizard.Press("Активировать");
  client.WaitForChannel("Sig_1_1");
  KillInHome("ethbroker");
  client.WaitForNoChannel("Sig_1_1");
  EXPECT_NO_THROW(wizard.Press("Активировать"));
}

TEST(TrayServer, RunsTheInstalledProgramsAfterEachConnectionAndOutlivesTheHost) {
  const QString log = ScratchPath("install/log");
  for (const auto& [name, script] :
       {std::pair("fwloader", "sleep 0.3; printf L"), std::pair("SyncFromAutolog", "printf S")}) {
    const QString text = QString("#!/bin/sh\n%1 >> '%2'\n").arg(script, log);
    const QString path = WriteFile(ScratchPath("install/" + QString(name)), text.toUtf8());
    ASSERT_TRUE(QFile::setPermissions(path, QFile::ReadOwner | QFile::ExeOwner));
  }
  platform::RegistryKey(platform::Hive::kLocalMachine).Write(pathctl::kInstallLocation, log.chopped(3));
  const Rig rig(WaitingMossa(0));
  WriteList({Listed(0)});
  const Process broker("ethbroker");
  ASSERT_TRUE(WaitFor([&] { return ReadFile(log) == "LS"; })) << ReadFile(log).toStdString();

  KillInHome("qxhost");
  ASSERT_TRUE(WaitFor([&] { return ReadFile(log) == "LSLS"; })) << ReadFile(log).toStdString();
  EXPECT_TRUE(WaitFor([] { return IsLinked(0); }));
}

TEST(TrayServer, OpensANewLinkToAModuleThatTakesAnothersPlace) {
  RigModule module = WaitingMossa(0);
  const Rig rig(module);
  WriteList({Listed(0)});
  const Process broker("ethbroker");
  const auto is_there = [&] {
    const std::optional<devices::ModuleLabel> label = devices::ReadModuleLabel(19, 67);
    return label && label->serial == module.serial;
  };
  ASSERT_TRUE(WaitFor(is_there));
  module.serial = 777;
  rig.Rewrite(module);
  EXPECT_TRUE(WaitFor(is_there));
}

TEST(EthernetWizard, TellsModulesBehindOneAddressApartByTheirPorts) {
  const QString second_wire = QString(R"("bus": "ethernet", "address": "%1", "port": 1818)").arg(OwnAddress());
  const Rig rig({OnEthernet({.type = 14, .inputs = {Dc(0)}}, OwnAddress()),
                 OnBus({.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(0)}}, second_wire, {})});
  for (const auto& [type, port] : {std::pair(14, 1808), std::pair(19, 1818)}) {
    const NetDeviceEntry entry{.type = 14, .address = OwnAddress(), .port = port};
    EXPECT_TRUE(WaitFor([&] { return devices::LinkFinder().Find(entry).state == qxadc::kLinkReady; })) << port;
    EXPECT_EQ(devices::LinkFinder().Find(entry).type, type);
  }
}

TEST(EthernetWizard, InitialisationOpensEachModuleOnceAndCanBeAborted) {
  const Rig rig({WaitingMossa(0), WaitingMossa(1, R"("kind": 18)"), WaitingMossa(2)});
  // Nothing listens at the last address, so the run stays there with the other links open.
  WriteSettings({Listed(0, 14), {}, Listed(1), Listed(2), Listed(3)});
  RemoteWindow wizard("ethsetup");
  wizard.Press("Инициализировать");
  ASSERT_TRUE(wizard.WaitForText("status4", "Подключаемся. Ждите"));
  EXPECT_EQ(wizard.Text("initialise"), "Инициализация...");
  EXPECT_TRUE(wizard.WaitForText("status0", "Подключен ")) << "the entry has the type that it learnt";
  EXPECT_TRUE(wizard.WaitForText("status3", "Подключен "));
  EXPECT_EQ(LinkTo(0).dsp, 67);
  EXPECT_EQ(LinkTo(2).dsp, 68);
  wizard.Press("Прервать");
  ASSERT_TRUE(wizard.WaitForText("initialise", "Инициализировать", 1, 30s)) << "the open would take a minute";
  const auto all_are_closed = [] {
    return std::ranges::all_of(std::array{0, 2, 3}, [](int n) { return LinkTo(n).state == qxadc::kLinkNotOpen; });
  };
  EXPECT_TRUE(WaitFor(all_are_closed));

  wizard.Type("address4", devices::kNoAddress);
  wizard.Press("Инициализировать");
  EXPECT_TRUE(wizard.WaitForText("initialise", "Инициализировать")) << "a run ends by itself";
  EXPECT_TRUE(WaitFor(all_are_closed));
}

TEST(EthernetWizard, ObeysAUnitHostAndKeepsNoSettings) {
  const Rig rig(WaitingMossa(0));
  HostedProgram wizard("ethsetup");
  wizard.SetParam(1, 0);
  wizard.SetParam(0, 2);
  wizard.SetText(1001, OwnAddress(0));
  for (const int command : {255, 127, 255}) wizard.SetParam(command);
  ASSERT_TRUE(WaitFor([] { return IsLinked(0); }));
  EXPECT_EQ(*devices::ReadBrokerList(ListPath()), (std::vector{{}, Listed(0, 14)}));
  wizard.SetParam(127);
  EXPECT_TRUE(WaitFor([] { return !BrokerRuns() && !IsLinked(0); }));
  wizard.Stop();
  EXPECT_FALSE(QFile::exists(pathctl::ConfigPath(devices::kWizardSettingsName)));
}

/// A desktop with a tray for one icon in its upper left corner.
class TrayDesktop {
 public:
  TrayDesktop() {
    if (!WaitFor([this] { return HasTray(); })) throw std::runtime_error("the tray has not come up");
  }

  bool Shows(bool (*is_wanted)(QRgb)) const {
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(Screen())).data->root;
    const auto image = Owned(xcb_get_image_reply(
        Screen(), xcb_get_image(Screen(), XCB_IMAGE_FORMAT_Z_PIXMAP, root, 0, 0, kSize, kSize, ~0u), nullptr));
    const std::span pixels(reinterpret_cast<const QRgb*>(xcb_get_image_data(image.get())), kSize * kSize);
    return std::ranges::count_if(pixels, is_wanted) > kSize * kSize / 8;
  }

  void RightClickIcon() const {
    const QString middle = QString::number(kSize / 2);
    EXPECT_EQ(Process("/usr/bin/xdotool", {"mousemove", middle, middle, "click", "3"}).WaitForExit(), 0);
  }

 private:
  static constexpr int kSize = 32;

  template <typename Reply>
  static std::unique_ptr<Reply, void (*)(void*)> Owned(Reply* reply) {
    if (!reply) throw std::runtime_error("the X server does not answer");
    return {reply, std::free};
  }

  xcb_connection_t* Screen() const { return screen_.get(); }

  bool HasTray() const {
    constexpr std::string_view kSelection = "_NET_SYSTEM_TRAY_S0";
    const auto name = Owned(
        xcb_intern_atom_reply(Screen(), xcb_intern_atom(Screen(), 0, kSelection.size(), kSelection.data()), nullptr));
    return Owned(xcb_get_selection_owner_reply(Screen(), xcb_get_selection_owner(Screen(), name->atom), nullptr))
               ->owner != XCB_NONE;
  }

  const Desktop desktop_;
  const Process tray_{"/usr/bin/trayer",
                      {"--edge", "top", "--align", "left", "--widthtype", "pixel", "--width", QString::number(kSize),
                       "--height", QString::number(kSize)}};
  const std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)> screen_{xcb_connect(nullptr, nullptr),
                                                                               xcb_disconnect};
};

/// Of the icon's tile: the tray is lighter, and the empty screen black.
bool IsGrey(QRgb pixel) {
  return qGray(pixel) > 0x50 && qGray(pixel) < 0xA8 && std::abs(qGreen(pixel) - qRed(pixel)) < 16;
}

bool IsGreen(QRgb pixel) {
  return qGreen(pixel) > qRed(pixel) + 80;
}

TEST(TrayServer, ItsIconShowsTheCountAndItsMenuStartsOneWizardAndEndsIt) {
  const TrayDesktop desktop;
  const Rig rig(WaitingMossa(0, R"("down": true)"));
  WriteList({Listed(3), Listed(0)});
  RemoteWindow broker("ethbroker");
  ASSERT_TRUE(WaitFor([&] { return desktop.Shows(IsGrey); }));
  rig.Rewrite(WaitingMossa(0));
  ASSERT_TRUE(WaitFor([&] { return desktop.Shows(IsGreen); }));

  // The pointer opens the menu once, and it stays open: no later input can meet a window that is just appearing.
  desktop.RightClickIcon();
  broker.Press("Настройка...");
  ASSERT_TRUE(WaitFor([] { return platform::IsMutexHeld(devices::kEthsetupEvent); }));
  const qint64 started = ProcessesInHome("ethsetup").at(0);
  EXPECT_EQ(ReadFile(QString("/proc/%1/cmdline").arg(started)).split(0).value(1), "-s");
  RemoteWindow wizard(started);
  ASSERT_TRUE(wizard.WaitForText("count", "0"));
  EXPECT_FALSE(wizard.Text("activate")) << "the short form has no buttons";

  broker.Press("Настройка...");
  broker.Press("Выход");
  EXPECT_EQ(broker.process().WaitForExit(20s), 0) << "the open of the dead address would take a minute";
  EXPECT_EQ(ProcessesInHome("ethsetup"), QList{started});
}

}  // namespace
}  // namespace qelora::test
