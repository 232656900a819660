#pragma once

#include "drivers/usb/bus.h"
#include "server/qxhost/stop_process.h"
#include "server/qxhost/usb_modules.h"

namespace qelora::qxhost {

/// Gives each module on the computer's USB to its family's driver, or journals what the user must do for that.
class BusFollower {
 public:
  BusFollower(UsbModules& modules, StopProcess& stop_process);

 private:
  void Attach(const drivers::usb::Port& port);

  UsbModules& modules_;
  StopProcess& stop_process_;
  drivers::usb::Bus bus_;
};

}  // namespace qelora::qxhost
