#include "qxadc/host_journal.h"

#include <QtDebug>
#include <cstdint>

#include "platform/event_log.h"

namespace qelora::qxadc {

void ReportError(const QString& text) {
  constexpr std::uint32_t kErrorEventId = 0xC002001C;
  const QString line = "qxhost: " + text;
  platform::ReportEvent({.type = platform::EventType::kError, .id = kErrorEventId, .text = line});
  qWarning().noquote() << line;
}

}  // namespace qelora::qxadc
