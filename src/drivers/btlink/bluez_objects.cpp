#include "drivers/btlink/bluez_objects.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusPendingCallWatcher>
#include <QEventLoop>
#include <algorithm>

namespace qelora::drivers::btlink::bluez {
namespace {

constexpr int kShortCallMs = 3'000;
constexpr int kLongCallMs = 40'000;

using Interfaces = QMap<QString, QVariantMap>;

QDBusMessage MessageOf(const Method& method, const QVariantList& arguments) {
  QDBusMessage message = QDBusMessage::createMethodCall(kService, method.path, method.interface, method.name);
  message.setArguments(arguments);
  return message;
}

}  // namespace

QDBusMessage Call(const Method& method, const QVariantList& arguments) {
  return QDBusConnection::systemBus().call(MessageOf(method, arguments), QDBus::Block, kShortCallMs);
}

bool CallAndWait(const Method& method, const QVariantList& arguments, const std::stop_token& stop) {
  if (stop.stop_requested()) return false;
  QEventLoop loop;
  const QDBusPendingCallWatcher call(QDBusConnection::systemBus().asyncCall(MessageOf(method, arguments), kLongCallMs));
  QObject::connect(&call, &QDBusPendingCallWatcher::finished, &loop, &QEventLoop::quit);
  const std::stop_callback on_stop(stop,
                                   [&] { QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection); });
  if (!call.isFinished()) loop.exec();
  return call.isFinished() && !call.isError();
}

std::optional<Device> Objects::Find(DeviceAddress address) const {
  const auto found = std::ranges::find(devices, address, [](const Device& device) { return device.entry.address; });
  return found == devices.end() ? std::nullopt : std::optional(*found);
}

Objects ListObjects() {
  const QDBusMessage reply = Call({"/", "org.freedesktop.DBus.ObjectManager", "GetManagedObjects"});
  if (reply.signature() != "a{oa{sa{sv}}}") return {};
  const auto all = qdbus_cast<QMap<QDBusObjectPath, Interfaces>>(reply.arguments().first());
  Objects objects;
  for (const auto& [path, interfaces] : all.asKeyValueRange()) {
    if (interfaces.value(kAdapter).value("Powered").toBool()) objects.adapters.push_back(path.path());
  }
  if (objects.adapters.empty()) return objects;
  for (const auto& [path, interfaces] : all.asKeyValueRange()) {
    const QVariantMap device = interfaces.value(kDevice);
    const DeviceAddress address = device.value("Address").toString().remove(':').toULongLong(nullptr, 16);
    if (address == 0 || !path.path().startsWith(objects.adapters.front() + '/')) continue;
    objects.devices.push_back(
        {{address, device.value("Class").toUInt()}, path.path(), device.value("Paired").toBool()});
  }
  return objects;
}

Discovery::Discovery(QString adapter) : adapter_(std::move(adapter)) {
  Call({adapter_, kAdapter, "SetDiscoveryFilter"}, {QVariantMap{{"Transport", "bredr"}}});
  Call({adapter_, kAdapter, "StartDiscovery"});
}

Discovery::~Discovery() {
  Call({adapter_, kAdapter, "StopDiscovery"});
}

}  // namespace qelora::drivers::btlink::bluez
