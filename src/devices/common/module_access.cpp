#include "devices/common/module_access.h"

#include <future>

#include "platform/text.h"
#include "qxadc/link_table.h"
#include "qxadc/qxadc.h"

namespace qelora::devices {

int FirstFreeNumber(int type, int first, int last) {
  int number = first;
  for (; number <= last && qxadc::QxOpen(type, number) == qxadc::kOk; ++number) qxadc::QxClose(type, number);
  return number;
}

std::optional<ModuleLabel> ReadModuleLabel(int type, int dsp) {
  if (qxadc::QxOpen(type, dsp) != qxadc::kOk) return std::nullopt;
  ModuleLabel label;
  if (char name[20] = {}; qxadc::QxGetNameDevice(type, dsp, name, sizeof name) == qxadc::kOk) {
    label.name = platform::ReadField(name);
  }
  if (int serial = 0; qxadc::QxGetSerialNumberDSP(type, dsp, &serial) == qxadc::kOk) label.serial = serial;
  qxadc::QxClose(type, dsp);
  return label;
}

bool OpenLink(const NetDeviceEntry& entry, const std::stop_token& stop) {
  constexpr std::chrono::milliseconds kStopCheckPeriod{100};
  if (stop.stop_requested()) return false;
  std::future<int> result = std::async(std::launch::async, [&] {
    return qxadc::QxnetOpen(entry.type, entry.dsp, entry.open_timeout_ms, entry.command_timeout_ms,
                            entry.address.toLatin1(), entry.port);
  });
  // Only a close ends an open, and one that overtakes it does nothing: hence the repeats.
  while (result.wait_for(kStopCheckPeriod) != std::future_status::ready) {
    if (stop.stop_requested()) CloseLink(entry);
  }
  return result.get() == qxadc::kOk;
}

void CloseLink(const NetDeviceEntry& entry) {
  qxadc::QxnetClose(entry.type, entry.dsp, entry.command_timeout_ms);
}

LinkFinder::LinkFinder(int first_dsp) {
  for (int type = 0; type < qxadc::kTypeCount; ++type) {
    for (int dsp = first_dsp; qxadc::HasEthernetSlots(type) && dsp <= qxadc::kLastEthernetSlot; ++dsp) {
      char text[20] = {};
      int port = 0;
      const int state = qxadc::QxnetGetReadyExt(type, dsp, text, &port);
      if (text[0] == 0) continue;
      // A type code stays with its number after the attempt, and must not hide a later link to the same module.
      Link& link = links_[QString::fromLatin1(text)][port];
      if (link.state == qxadc::kLinkNotOpen || IsTypeCode(link.state)) link = {type, dsp, state};
    }
  }
}

LinkFinder::Link LinkFinder::Find(const NetDeviceEntry& entry) const {
  const Link link = links_.value(entry.address).value(entry.port);
  return link.type == entry.type || !IsTypeCode(link.state) ? link : Link();
}

}  // namespace qelora::devices
