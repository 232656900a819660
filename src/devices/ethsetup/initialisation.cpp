#include "devices/ethsetup/initialisation.h"

#include <vector>

#include "devices/common/module_access.h"
#include "devices/common/probe.h"
#include "qxadc/link_table.h"
#include "qxadc/qxadc.h"

namespace qelora::ethsetup {
namespace {

enum class Attempt { kOpened, kSkipped, kToldItsType, kNoFreeNumber };

Attempt TryToOpen(devices::NetDeviceEntry& entry, const std::stop_token& stop) {
  const std::optional<int> type = devices::ProbeModule(entry, kPingTries, stop);
  if (!type) return Attempt::kSkipped;
  if (*type != 0) entry.type = *type;
  if (!entry.CanBeOpened()) return Attempt::kSkipped;
  entry.dsp = devices::FirstFreeNumber(entry.type, devices::kFirstNetDsp, qxadc::kLastEthernetSlot);
  if (entry.dsp > qxadc::kLastEthernetSlot) return Attempt::kNoFreeNumber;
  if (devices::OpenLink(entry, stop)) return Attempt::kOpened;
  const int state = qxadc::QxnetGetReady(entry.type, entry.dsp);
  if (stop.stop_requested() || !devices::IsTypeCode(state)) return Attempt::kSkipped;
  entry.type = state;
  return Attempt::kToldItsType;
}

}  // namespace

void Initialise(std::span<const devices::NetDeviceEntry> entries, const std::function<void(int, int)>& on_type,
                const std::stop_token& stop) {
  std::vector<devices::NetDeviceEntry> opened;
  for (int index = 0; index < std::ssize(entries) && !stop.stop_requested(); ++index) {
    devices::NetDeviceEntry entry = entries[index];
    if (entry.IsEmpty()) continue;
    Attempt attempt = TryToOpen(entry, stop);
    if (attempt == Attempt::kToldItsType) attempt = TryToOpen(entry, stop);
    if (entry.type != entries[index].type) on_type(index, entry.type);
    if (attempt == Attempt::kNoFreeNumber) break;
    if (attempt == Attempt::kOpened) opened.push_back(entry);
  }
  for (const devices::NetDeviceEntry& entry : opened) devices::CloseLink(entry);
}

}  // namespace qelora::ethsetup
