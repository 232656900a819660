#pragma once

#include "devices/devhub/model/object.h"
#include "devices/devhub/pages/tab.h"

namespace qelora::devhub {

/// A device's picture beside its name, kind and serial number.
QLayout* DeviceCard(const object& node);

/// Tells what the device is, and changes nothing.
class CCommonTab : public CTab {
 public:
  explicit CCommonTab(const object& node) : CTab("Общие") { setLayout(DeviceCard(node)); }
};

}  // namespace qelora::devhub
