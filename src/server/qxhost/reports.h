#pragma once

#include <QString>

#include "qxadc/device_change.h"

/// What the host tells the rest of the installation.
namespace qelora::qxhost {

/// Broadcasts the device-change notice.
void ReportDeviceChange(qxadc::DeviceChange change);

/// Writes to the journal and to standard error.
void ReportError(const QString& text);

}  // namespace qelora::qxhost
