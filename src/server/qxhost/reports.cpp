#include "server/qxhost/reports.h"

#include <QtDebug>

#include "platform/event_log.h"
#include "platform/window.h"

namespace qelora::qxhost {
namespace {

constexpr std::uint32_t kErrorEventId = 0xC002001C;

}  // namespace

void ReportDeviceChange(qxadc::DeviceChange change) {
  platform::BroadcastMessage({.id = qxadc::kDeviceChangeMessage, .wparam = static_cast<std::int64_t>(change)});
}

void ReportError(const QString& text) {
  const QString line = "qxhost: " + text;
  platform::ReportEvent({.type = platform::EventType::kError, .id = kErrorEventId, .text = line});
  qWarning().noquote() << line;
}

}  // namespace qelora::qxhost
