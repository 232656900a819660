// The real host on a stand-in for BlueZ.

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusUnixFileDescriptor>
#include <QDBusVirtualObject>

#include "links/helpers.h"
#include "platform/folders.h"
#include "platform/registry.h"
#include "simulator/rig_file.h"
#include "simulator/wire/bluetooth_device.h"
#include "support/journal.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

/// One adapter with one module in reach, which it forgets with its pairing, as BlueZ does.
class StandInBluez : public QDBusVirtualObject {
 public:
  StandInBluez() {
    qDBusRegisterMetaType<Interfaces>();
    qDBusRegisterMetaType<Objects>();
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", address_.toUtf8());
    EXPECT_TRUE(bus_.registerVirtualObject("/", this, QDBusConnection::SubPath) && bus_.registerService("org.bluez"));
  }
  ~StandInBluez() override {
    qunsetenv("DBUS_SYSTEM_BUS_ADDRESS");
    bus_.unregisterObject("/", QDBusConnection::UnregisterTree);
    QDBusConnection::disconnectFromBus(bus_.name());
  }

  std::atomic<bool> has_adapter = false;
  std::atomic<bool> is_paired = false;
  const CommandTrace trace;

 private:
  using Interfaces = QMap<QString, QVariantMap>;
  using Objects = QMap<QDBusObjectPath, Interfaces>;

  QString introspect(const QString&) const override { return {}; }
  bool handleMessage(const QDBusMessage& call, const QDBusConnection&) override {
    QMetaObject::invokeMethod(
        this, [this, call] { bus_.send(Answer(call)); }, Qt::QueuedConnection);
    return true;
  }

  QDBusMessage Answer(const QDBusMessage& call) {
    const QString method = call.interface().section('.', -1) + '.' + call.member();
    const QVariant first = call.arguments().value(0);
    const bool is_for_module = is_known_ && call.path() == kModule.path();
    if (method == "ObjectManager.GetManagedObjects") return call.createReply(QVariant::fromValue(ListObjects()));
    if (method == "Adapter1.StartDiscovery") is_known_ = true;
    if (method == "Adapter1.RemoveDevice" && first.value<QDBusObjectPath>() == kModule) is_paired = is_known_ = false;
    if (method == "AgentManager1.RegisterAgent") agent_ = first.value<QDBusObjectPath>().path();
    if (method == "ProfileManager1.RegisterProfile" && call.arguments().value(1).toString().startsWith("00001101-")) {
      profile_ = first.value<QDBusObjectPath>().path();
    }
    const bool fails = (method == "Device1.Pair" && !(is_for_module && Pair(call.service()))) ||
                       (method == "Device1.ConnectProfile" && !(is_for_module && is_paired && Connect(call.service())));
    return fails ? call.createErrorReply("org.bluez.Error.Failed", "") : call.createReply();
  }

  Objects ListObjects() const {
    Objects objects;
    if (!has_adapter) return objects;
    objects[QDBusObjectPath("/org/bluez/hci0")]["org.bluez.Adapter1"] = {{"Powered", true}};
    objects[kHeadset]["org.bluez.Device1"] = {{"Address", "00:00:00:00:00:01"}, {"Class", 0x240404u}};
    if (is_known_) {
      objects[kModule]["org.bluez.Device1"] = {
          {"Address", "00:BD:67:0A:00:65"}, {"Class", 0x882000u}, {"Paired", is_paired.load()}};
    }
    return objects;
  }

  bool Pair(const QString& client) {
    const auto ask = [&](const QDBusConnection& bus, const QDBusObjectPath& device) {
      return bus.call(QDBusMessage::createMethodCall(client, agent_, "org.bluez.Agent1", "RequestPinCode")
                      << QVariant::fromValue(device));
    };
    EXPECT_EQ(ask(bus_, kHeadset).errorName(), "org.bluez.Error.Rejected");
    EXPECT_EQ(ask(QDBusConnection::connectToBus(address_, "stranger"), kModule).errorName(),
              "org.bluez.Error.Rejected");
    QDBusConnection::disconnectFromBus("stranger");
    return is_paired = ask(bus_, kModule).arguments().value(0) == "4711";
  }

  bool Connect(const QString& client) {
    QDBusMessage call = QDBusMessage::createMethodCall(client, profile_, "org.bluez.Profile1", "NewConnection");
    call << QVariant::fromValue(kModule) << QVariant::fromValue(QDBusUnixFileDescriptor(module_.Connect().Get()))
         << QVariantMap();
    return bus_.call(call).type() == QDBusMessage::ReplyMessage;
  }

  const QDBusObjectPath kHeadset{"/org/bluez/hci0/dev_00_00_00_00_00_01"};
  const QDBusObjectPath kModule{"/org/bluez/hci0/dev_00_BD_67_0A_00_65"};
  Process daemon_{"/usr/bin/dbus-daemon",
                  {"--session", "--nofork", "--print-address", "--address=unix:dir=" + platform::RuntimeFolder()}};
  const QString address_ = daemon_.ReadLine();
  QDBusConnection bus_ = QDBusConnection::connectToBus(address_, "bluez");
  simulator::BluetoothDevice module_{simulator::ParseRig(RigText({OnBluetooth(
      {.type = 10, .rate_hz = 5'000, .inputs = {Ramp()}, .dac_outputs = 1, .dac_rate_hz = 10'000}, trace.Key())}))[0]};
  bool is_known_ = false;
  QString agent_;
  QString profile_;
};

TEST(Bluez, FindsPairsStreamsAndUnpairs) {
  using namespace qxadc;
  const auto mode = [](int which) {
    return CallAside([=] { return QxbthOpen(10, 0, kLongTimeout, kLongTimeout, which); });
  };
  StandInBluez bluez;
  EXPECT_EQ(mode(kBthSearch), 2);
  bluez.has_adapter = true;
  ASSERT_EQ(mode(kBthSearch), kOk);
  mode(kBthEnable);
  mode(kBthSelect);
  EXPECT_EQ(mode(kBthOpen), 1025) << "the module's passkey is not the factory's";
  EXPECT_EQ(QxbthGetReady(10, 0), kLinkNotOpen);

  platform::RegistryKey(platform::Hive::kCurrentUser).Write("BluetoothPasskey", "4711");
  ASSERT_EQ(mode(kBthOpen), kOk);
  EXPECT_TRUE(bluez.is_paired);
  EXPECT_EQ(BlockOf(10, 0).adc_rate_hz, 5'000);
  ASSERT_EQ(AdcStart(10, 0), kOk);
  const std::span words = FirstWords(10, 0, 1'000);
  for (int n = 0; n < 1'000; ++n) ASSERT_EQ(words[n], n);
  EXPECT_EQ(CallAside([] { return QxbthClose(10, 0, 0); }), kOk);
  EXPECT_FALSE(bluez.is_paired);
  EXPECT_EQ(CountInJournal("4711"), 0);

  ASSERT_EQ(mode(kBthOpen), kOk);
  ASSERT_EQ(AdcStartDac(10, 0) | AdcStart(10, 0), kOk);
  ExpectStop({&bluez.trace, 1}, [] { Kill("qxhost"); });
}

}  // namespace
}  // namespace qelora::test
