#pragma once

#include <QString>

namespace qelora::platform {

/// Writes an error to the event log, and to standard error too: for what keeps programs from working at all.
void ReportAloud(const QString& text);

}  // namespace qelora::platform
