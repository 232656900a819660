#pragma once

#include <QDBusMessage>
#include <optional>

#include "drivers/btlink/radio.h"

/// Calls to BlueZ, and what it knows.
namespace qelora::drivers::btlink::bluez {

inline constexpr char kService[] = "org.bluez";
inline constexpr char kAdapter[] = "org.bluez.Adapter1";
inline constexpr char kDevice[] = "org.bluez.Device1";

struct Method {
  QString path;
  const char* interface;
  const char* name;
};

/// For what BlueZ answers at once.
QDBusMessage Call(const Method& method, const QVariantList& arguments = {});
/// For what needs the air. False after a failure or a stop.
bool CallAndWait(const Method& method, const QVariantList& arguments, const std::stop_token& stop);

struct Device {
  BthDeviceEntry entry;
  QString path;
  bool is_paired = false;
};

struct Objects {
  std::vector<QString> adapters;  ///< The paths of those that are switched on.
  std::vector<Device> devices;    ///< Of the first adapter.

  std::optional<Device> Find(DeviceAddress address) const;
};

/// Empty where BlueZ does not run.
Objects ListObjects();

/// Has an adapter look for devices for as long as this object lives.
class Discovery {
 public:
  explicit Discovery(QString adapter);
  Discovery(const Discovery&) = delete;
  ~Discovery();

 private:
  const QString adapter_;
};

}  // namespace qelora::drivers::btlink::bluez
