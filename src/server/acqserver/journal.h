#pragma once

#include <QString>

#include "server/logviewctl/logviewctl.h"

namespace qelora::acqserver {

inline void JournalSuccess(const QString& text) {
  logviewctl::CLogviewctlCtrl::AddMessage(platform::EventType::kSuccess, logviewctl::kInformationEventId, text);
}

inline void JournalInformation(const QString& text, std::uint32_t event_id = logviewctl::kInformationEventId) {
  logviewctl::CLogviewctlCtrl::AddMessage(platform::EventType::kInformation, event_id, text);
}

inline void JournalError(const QString& text) {
  logviewctl::CLogviewctlCtrl::AddMessage(platform::EventType::kError, logviewctl::kErrorEventId, text);
}

}  // namespace qelora::acqserver
