#pragma once

#include <QString>

#include "server/logviewctl/logviewctl.h"

namespace qelora::acqserver {

void JournalSuccess(const QString& text);
void JournalInformation(const QString& text, std::uint32_t event_id = logviewctl::kInformationEventId);
void JournalError(const QString& text);

/// Journals an error and, where there is a display, has the desktop show it in a message box. Waits for nothing.
void AlertUser(const QString& text);

}  // namespace qelora::acqserver
