// The Ethernet wizard and the tray server, on emulated firmware.

#include <xcb/xcb.h>

#include <QFile>
#include <QMenu>
#include <QRegularExpression>
#include <QSystemTrayIcon>
#include <csignal>

#include "devices/common/list_files.h"
#include "devices/common/module_access.h"
#include "devices/ethbroker/main_dialog.h"
#include "platform/folders.h"
#include "platform/mutex_probe.h"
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
  return devices::LinkFinder().Find(19, OwnAddress(index));
}

bool IsLinked(int index) {
  return LinkTo(index).state == qxadc::kLinkReady;
}

bool BrokerRuns() {
  return platform::IsMutexHeld(devices::kEthbrokerEvent);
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

  // Nothing listens at the first address.
  std::vector<NetDeviceEntry> list{Listed(3, 18), {.type = 19}, Listed(0, 14), Listed(1)};
  WriteList(list);
  ASSERT_TRUE(broker.Start());
  const auto* tray = broker.findChild<QSystemTrayIcon*>();
  const auto counts = [&](int count) {
    const QString tip = QString("ethbroker: Количество устройств в сети: %1").arg(count);
    return WaitFor([&] { return tray->toolTip() == tip; });
  };
  ASSERT_TRUE(counts(2));
  EXPECT_EQ(LinkTo(0).dsp, 68);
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
  WriteSettings({Listed(0)});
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
  ::kill(ProcessesInHome("ethbroker").at(0), SIGKILL);
  client.WaitForNoChannel("Sig_1_1");
  EXPECT_NO_THROW(wizard.Press("Активировать"));
}

TEST(EthernetWizard, InitialisationOpensEachModuleOnceAndCanBeAborted) {
  const Rig rig({WaitingMossa(0), WaitingMossa(1, R"("kind": 18)"), WaitingMossa(2)});
  WriteSettings({Listed(0, 14), {}, Listed(1), Listed(2)});
  RemoteWindow wizard("ethsetup");
  wizard.Press("Инициализировать");
  ASSERT_TRUE(wizard.WaitForText("initialise", "Инициализация..."));
  int openings = 0;
  bool was_open = false;
  ASSERT_TRUE(WaitFor([&] {
    const int state = LinkTo(2).state;
    const bool is_open = state != qxadc::kLinkNotOpen;
    openings += is_open && !was_open;
    was_open = is_open;
    return wizard.Text("initialise") == "Инициализировать";
  }));
  EXPECT_EQ(openings, 1);
  EXPECT_EQ(LinkTo(0).state, qxadc::kLinkNotOpen);
  EXPECT_EQ(LinkTo(2).state, qxadc::kLinkNotOpen);

  wizard.Type("address0", OwnAddress(3));
  wizard.Press("Инициализировать");
  ASSERT_TRUE(wizard.WaitForText("status0", "Подключаемся. Ждите"));
  ASSERT_EQ(LinkTo(3).state, qxadc::kLinkConnecting) << "the entry has kept the type that it learnt";
  wizard.Press("Прервать");
  EXPECT_TRUE(wizard.WaitForText("initialise", "Инициализировать", 1, 30s)) << "the open would take a minute";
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

constexpr int kTraySize = 32;

/// Whether the screen's upper left corner shows the green of an icon that counts modules.
bool TrayIsGreen() {
  xcb_connection_t* screen = xcb_connect(nullptr, nullptr);
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(screen)).data->root;
  xcb_get_image_reply_t* image = xcb_get_image_reply(
      screen, xcb_get_image(screen, XCB_IMAGE_FORMAT_Z_PIXMAP, root, 0, 0, kTraySize, kTraySize, ~0u), nullptr);
  const std::span pixels(reinterpret_cast<const QRgb*>(xcb_get_image_data(image)), kTraySize * kTraySize);
  const bool is_green = std::ranges::any_of(pixels, [](QRgb pixel) { return qGreen(pixel) > qRed(pixel) + 80; });
  std::free(image);
  xcb_disconnect(screen);
  return is_green;
}

QString RunXdotool(const QString& command) {
  Process xdotool("/usr/bin/xdotool", command.split(' '));
  xdotool.WaitForExit();
  return xdotool.ReadAll();
}

/// Empty while the menu is closed. The icon and its tip are lower than the menu's three entries.
QRect TrayMenuOf(qint64 broker) {
  constexpr int kLowestMenu = 48;
  const QRegularExpression geometry(R"(X=(\d+)\nY=(\d+)\nWIDTH=(\d+)\nHEIGHT=(\d+))");
  const QString windows = RunXdotool("search --all --onlyvisible --pid " + QString::number(broker) +
                                     " --class . getwindowgeometry --shell %@");
  for (const QRegularExpressionMatch& window : geometry.globalMatch(windows)) {
    const auto field = [&](int index) { return window.captured(index).toInt(); };
    if (field(4) >= kLowestMenu) return {field(1), field(2), field(3), field(4)};
  }
  return {};
}

enum TrayEntry { kSettingsEntry = 1, kExitEntry = 2 };

void ChooseFromTrayMenu(qint64 broker, TrayEntry entry) {
  RunXdotool("mousemove 12 12 click 3");
  QRect menu;
  ASSERT_TRUE(WaitFor([&] { return !(menu = TrayMenuOf(broker)).isEmpty(); }));
  const int y = menu.top() + menu.height() * (2 * entry + 1) / 6;
  RunXdotool(QString("mousemove %1 %2 click 1").arg(menu.center().x()).arg(y));
  ASSERT_TRUE(WaitFor([&] { return TrayMenuOf(broker).isEmpty(); }));
}

TEST(TrayServer, ItsIconShowsTheCountAndItsMenuStartsOneWizardAndEndsIt) {
  const Desktop desktop;
  const Process tray("/usr/bin/trayer", {"--edge", "top", "--align", "left", "--widthtype", "pixel", "--width",
                                         QString::number(kTraySize), "--height", QString::number(kTraySize)});
  const Rig rig(WaitingMossa(0, R"("down": true)"));
  WriteList({Listed(3), Listed(0)});
  Process broker("ethbroker");
  ASSERT_TRUE(WaitFor([] { return LinkTo(0).state == qxadc::kLinkConnecting; }));
  EXPECT_FALSE(TrayIsGreen());
  rig.Rewrite(WaitingMossa(0));
  ASSERT_TRUE(WaitFor(TrayIsGreen));

  ChooseFromTrayMenu(broker.Id(), kSettingsEntry);
  ASSERT_TRUE(WaitFor([] { return platform::IsMutexHeld(devices::kEthsetupEvent); }));
  ChooseFromTrayMenu(broker.Id(), kSettingsEntry);
  const QList<qint64> wizards = ProcessesInHome("ethsetup");
  ASSERT_EQ(wizards.size(), 1);
  EXPECT_EQ(ReadFile(QString("/proc/%1/cmdline").arg(wizards[0])).split(0).value(1), "-s");

  ChooseFromTrayMenu(broker.Id(), kExitEntry);
  EXPECT_EQ(broker.WaitForExit(20s), 0) << "the open of the dead address would take a minute";
}

}  // namespace
}  // namespace qelora::test
