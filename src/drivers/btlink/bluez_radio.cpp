#include "drivers/btlink/bluez_radio.h"

#include <fcntl.h>

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusUnixFileDescriptor>

#include "drivers/btlink/bluez_objects.h"
#include "platform/waiting.h"

namespace qelora::drivers::btlink {
namespace {

constexpr char kOwnPath[] = "/qelora/btlink";
constexpr char kManagersPath[] = "/org/bluez";
constexpr char kSerialPortClass[] = "00001101-0000-1000-8000-00805f9b34fb";
constexpr std::chrono::milliseconds kLookForDevice{200};

QVariant ObjectPath(const QString& path) {
  return QVariant::fromValue(QDBusObjectPath(path));
}

/// BlueZ forgets a device with its pairing, and an unpaired one soon after the inquiry: then it must find it again.
std::optional<bluez::Device> Locate(DeviceAddress address, const std::stop_token& stop) {
  const bluez::Objects known = bluez::ListObjects();
  std::optional<bluez::Device> device = known.Find(address);
  if (device || known.adapters.empty()) return device;
  const bluez::Discovery discovery(known.adapters.front());
  for (auto left = kInquiryTime; !device && left.count() > 0; left -= kLookForDevice) {
    if (!platform::SleepUnlessStopped(kLookForDevice, stop)) break;
    device = bluez::ListObjects().Find(address);
  }
  return device;
}

}  // namespace

int BluezRadio::Count() {
  return static_cast<int>(bluez::ListObjects().adapters.size());
}

std::vector<BthDeviceEntry> BluezRadio::Inquire(const std::stop_token& stop) {
  const std::vector<QString> adapters = bluez::ListObjects().adapters;
  if (adapters.empty()) return {};
  const bluez::Discovery discovery(adapters.front());
  platform::SleepUnlessStopped(kInquiryTime, stop);
  std::vector<BthDeviceEntry> entries;
  for (const bluez::Device& device : bluez::ListObjects().devices) entries.push_back(device.entry);
  return entries;
}

void BluezRadio::Pair(DeviceAddress address, const QString& passkey, const std::stop_token& stop) {
  const std::optional<bluez::Device> device = Locate(address, stop);
  if (!device || device->is_paired) return;
  Offer();
  // Registering twice is refused and does no harm, and BlueZ may have been restarted since the last time.
  bluez::Call({kManagersPath, "org.bluez.AgentManager1", "RegisterAgent"}, {ObjectPath(kOwnPath), "KeyboardOnly"});
  std::unique_lock lock(mutex_);
  passkeys_[device->path] = passkey;
  lock.unlock();
  bluez::CallAndWait({device->path, bluez::kDevice, "Pair"}, {}, stop);
  if (stop.stop_requested()) bluez::Call({device->path, bluez::kDevice, "CancelPairing"});
  lock.lock();
  passkeys_.erase(device->path);
}

void BluezRadio::Unpair(DeviceAddress address) {
  const bluez::Objects known = bluez::ListObjects();
  if (const std::optional<bluez::Device> device = known.Find(address)) {
    bluez::Call({known.adapters.front(), bluez::kAdapter, "RemoveDevice"}, {ObjectPath(device->path)});
  }
}

platform::FileDescriptor BluezRadio::Connect(DeviceAddress address, const std::stop_token& stop) {
  const std::optional<bluez::Device> device = bluez::ListObjects().Find(address);
  if (!device) return {};
  Offer();
  bluez::Call({kManagersPath, "org.bluez.ProfileManager1", "RegisterProfile"},
              {ObjectPath(kOwnPath), kSerialPortClass, QVariantMap{{"Role", "client"}, {"AutoConnect", false}}});
  std::unique_lock lock(mutex_);
  if (!sockets_.try_emplace(device->path).second) return {};
  lock.unlock();
  // BlueZ replies only when it has handed the socket over.
  bluez::CallAndWait({device->path, bluez::kDevice, "ConnectProfile"}, {kSerialPortClass}, stop);
  lock.lock();
  return std::move(sockets_.extract(device->path).mapped());
}

void BluezRadio::Offer() {
  QDBusConnection bus = QDBusConnection::systemBus();
  const QString owner = bus.interface()->serviceOwner(bluez::kService);
  std::unique_lock lock(mutex_);
  bluez_owner_ = owner;
  const bool is_new = !std::exchange(is_offered_, true);
  lock.unlock();
  if (is_new) bus.registerVirtualObject(kOwnPath, this);
}

bool BluezRadio::handleMessage(const QDBusMessage& message, const QDBusConnection& bus) {
  bus.send(Answer(message));
  return true;
}

QDBusMessage BluezRadio::Answer(const QDBusMessage& message) {
  const std::scoped_lock lock(mutex_);
  const QDBusMessage refusal = message.createErrorReply("org.bluez.Error.Rejected", "not asked for");
  if (message.service() != bluez_owner_) return refusal;
  const QString method = message.member();
  if (method == "Release" || method == "Cancel" || method == "RequestDisconnection") return message.createReply();

  const QString device = message.arguments().value(0).value<QDBusObjectPath>().path();
  if (const auto passkey = passkeys_.find(device); passkey != passkeys_.end()) {
    if (method == "RequestPinCode") return message.createReply(passkey->second);
    if (method == "RequestPasskey") return message.createReply(passkey->second.toUInt());
  }
  const auto socket = sockets_.find(device);
  if (method != "NewConnection" || socket == sockets_.end()) return refusal;
  const auto handed = message.arguments().value(1).value<QDBusUnixFileDescriptor>();
  socket->second = platform::FileDescriptor(::fcntl(handed.fileDescriptor(), F_DUPFD_CLOEXEC, 0));
  return message.createReply();
}

}  // namespace qelora::drivers::btlink
