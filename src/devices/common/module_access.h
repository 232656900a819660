#pragma once

// What the connection tools ask of QxADC.

#include <QHash>
#include <QString>
#include <optional>
#include <stop_token>

#include "devices/common/net_device.h"
#include "qxadc/status.h"

namespace qelora::devices {

/// Whether a link's state is the type code of another module, which answers in the place of its own.
constexpr bool IsTypeCode(int link_state) {
  return link_state >= qxadc::kLinkWrongIdentity && link_state < qxadc::kLinkNoSuchSlot;
}

/// The lowest number from `first` to `last` to which no module of the type answers; `last` + 1 when there is none.
int FirstFreeNumber(int type, int first, int last);

struct ModuleLabel {
  QString name;
  std::optional<int> serial;
};

/// Empty when the module cannot be opened.
std::optional<ModuleLabel> ReadModuleLabel(int type, int dsp);

/// Returns when the link is up, has failed, or a stop has cut the attempt short. True asks for a `CloseLink`.
bool OpenLink(const NetDeviceEntry& entry, const std::stop_token& stop);
void CloseLink(const NetDeviceEntry& entry);

/// Finds Ethernet links by their addresses. It reads them once, so make one for each look.
class LinkFinder {
 public:
  struct Link {
    int type = 0;
    int dsp = 0;
    int state = qxadc::kLinkNotOpen;
  };

  explicit LinkFinder(int first_dsp = kFirstNetDsp);

  /// The link to the entry's address and port, whatever its type. But an attempt that found another type tells only of
  /// its own.
  Link Find(const NetDeviceEntry& entry) const;

 private:
  QHash<QString, QHash<int, Link>> links_;  ///< By address and port.
};

}  // namespace qelora::devices
