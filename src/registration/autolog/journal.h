#pragma once

#include "server/logviewctl/logviewctl.h"

namespace qelora::autolog {

inline constexpr std::uint32_t kRecorderEventId = 0xC002000C;

inline void JournalWarning(const QString& text) {
  logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kWarning, kRecorderEventId, text);
}

inline void JournalError(const QString& text) {
  logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, kRecorderEventId, text);
}

}  // namespace qelora::autolog
