#include "server/qxhost/usb_watcher.h"

#include <libudev.h>

#include "server/qxhost/reports.h"

namespace qelora::qxhost {
namespace {

constexpr std::string_view kVendorPrefix = "7a3c/";

}  // namespace

std::optional<qxadc::DeviceChange> ModuleChangeOf(std::string_view action, std::string_view product) {
  if (!product.starts_with(kVendorPrefix)) return std::nullopt;
  if (action == "add") return qxadc::DeviceChange::kArrival;
  if (action == "remove") return qxadc::DeviceChange::kRemoval;
  return std::nullopt;
}

UsbWatcher::UsbWatcher()
    : udev_(udev_new(), udev_unref),
      monitor_(udev_ ? udev_monitor_new_from_netlink(udev_.get(), "udev") : nullptr, udev_monitor_unref) {
  if (!monitor_ || udev_monitor_filter_add_match_subsystem_devtype(monitor_.get(), "usb", "usb_device") < 0 ||
      udev_monitor_enable_receiving(monitor_.get()) < 0) {
    return;
  }
  QObject::connect(&notifier_, &QSocketNotifier::activated, [this] { ReadEvent(); });
  notifier_.setSocket(udev_monitor_get_fd(monitor_.get()));
  notifier_.setEnabled(true);
}

void UsbWatcher::ReadEvent() {
  const std::unique_ptr<udev_device, decltype(&udev_device_unref)> device(udev_monitor_receive_device(monitor_.get()),
                                                                          udev_device_unref);
  if (!device) return;
  const char* const action = udev_device_get_action(device.get());
  const char* const product = udev_device_get_property_value(device.get(), "PRODUCT");
  if (!action || !product) return;
  if (const auto change = ModuleChangeOf(action, product)) ReportDeviceChange(*change);
}

}  // namespace qelora::qxhost
