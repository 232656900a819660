#include "server/qxhost/reports.h"

#include "platform/window.h"

namespace qelora::qxhost {

void ReportDeviceChange(qxadc::DeviceChange change) {
  platform::BroadcastMessage({.id = qxadc::kDeviceChangeMessage, .wparam = static_cast<std::int64_t>(change)});
}

}  // namespace qelora::qxhost
