#pragma once

#include <QDBusVirtualObject>
#include <map>
#include <mutex>

#include "drivers/btlink/radio.h"

namespace qelora::drivers::btlink {

/// BlueZ, over the system bus, which it leaves alone until its first use. It is also the agent that BlueZ asks for a
/// passkey and the profile to which it hands a socket; for that the thread that made it must run an event loop, and
/// must not be the one that pairs or connects.
class BluezRadio : public Radio, private QDBusVirtualObject {
 public:
  int Count() override;
  std::vector<BthDeviceEntry> Inquire(const std::stop_token& stop) override;
  void Pair(DeviceAddress device, const QString& passkey, const std::stop_token& stop) override;
  void Unpair(DeviceAddress device) override;
  platform::FileDescriptor Connect(DeviceAddress device, const std::stop_token& stop) override;

 private:
  QString introspect(const QString&) const override { return {}; }
  bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override;
  QDBusMessage Answer(const QDBusMessage& message);
  /// Puts this object on the bus, and learns who may call it.
  void Offer();

  std::mutex mutex_;
  bool is_offered_ = false;
  QString bluez_owner_;
  /// By the paths of the devices that are being paired, or connected.
  std::map<QString, QString> passkeys_;
  std::map<QString, platform::FileDescriptor> sockets_;
};

}  // namespace qelora::drivers::btlink
