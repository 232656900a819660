#pragma once

#include <functional>
#include <list>

#include "server/qxhost/links.h"
#include "server/qxhost/usb_modules.h"
#include "simulator/rig.h"
#include "simulator/wire/emulated_radio.h"

namespace qelora::qxhost {

/// Where the modules that have the key `wire` are plugged in.
struct Buses {
  UsbModules& usb;
  Links& links;
  simulator::EmulatedRadio& radio;
};

/// Keeps the modules of a rig that have the key `wire` on their buses.
class WireFollower {
 public:
  explicit WireFollower(Buses buses) : buses_(buses) {}

  void UnplugMissing(const simulator::Rig& rig);
  void PlugOrUpdate(const simulator::Rig& rig);

 private:
  struct Plugged {
    simulator::Hardware hardware;
    int number;  ///< `kAnyNumber` for one that waits for a connection tool.
    /// The first keeps the device alive.
    std::function<void(const simulator::Surroundings&)> set_surroundings = {};
    std::function<void()> unplug = {};
  };

  void PlugIntoUsb(const simulator::ModuleSpec& spec, Plugged& module);
  void PlugIntoEthernet(const simulator::ModuleSpec& spec, Plugged& module);
  void PlugIntoBluetooth(const simulator::ModuleSpec& spec, Plugged& module);
  /// Chosen before the start-up, so that it does not depend on which of two modules is quicker.
  int NumberFor(const simulator::Hardware& hardware, const simulator::Rig& rig) const;

  const Buses buses_;
  std::list<Plugged> plugged_;
};

}  // namespace qelora::qxhost
