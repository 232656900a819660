#pragma once

#include <QSocketNotifier>
#include <memory>
#include <optional>
#include <string_view>

#include "qxadc/device_change.h"

struct udev;
struct udev_monitor;

namespace qelora::qxhost {

/// What a USB event with this action and "PRODUCT" property (vendor/product/release) means for the converter modules.
std::optional<qxadc::DeviceChange> ModuleChangeOf(std::string_view action, std::string_view product);

/// Gives the device-change notice when a converter module comes to or leaves the USB. Idle on a system without udev.
class UsbWatcher {
 public:
  UsbWatcher();

 private:
  void ReadEvent();

  std::unique_ptr<udev, udev* (*)(udev*)> udev_;
  std::unique_ptr<udev_monitor, udev_monitor* (*)(udev_monitor*)> monitor_;
  QSocketNotifier notifier_{QSocketNotifier::Read};
};

}  // namespace qelora::qxhost
