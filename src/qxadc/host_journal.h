#pragma once

#include <QString>

namespace qelora::qxadc {

/// For what runs inside the host process: writes to the journal and to standard error. Any thread may call.
void ReportError(const QString& text);

}  // namespace qelora::qxadc
