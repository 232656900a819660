#pragma once

#include <list>

#include "server/qxhost/usb_modules.h"
#include "simulator/wire/usb_device.h"

namespace qelora::qxhost {

/// Keeps the modules of a rig that have the key `wire` plugged into their drivers.
class WireFollower {
 public:
  explicit WireFollower(UsbModules& modules) : modules_(modules) {}

  void UnplugMissing(const simulator::Rig& rig);
  void PlugOrUpdate(const simulator::Rig& rig);

 private:
  struct Plugged {
    simulator::Hardware hardware;
    int number;
    std::shared_ptr<simulator::UsbDevice> device;
  };

  /// Chosen before the start-up, so that it does not depend on which of two modules is quicker.
  int NumberFor(const simulator::Hardware& hardware, const simulator::Rig& rig) const;

  UsbModules& modules_;
  std::list<Plugged> plugged_;
};

}  // namespace qelora::qxhost
