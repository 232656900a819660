#pragma once

#include "qxadc/device_change.h"
#include "qxadc/host_journal.h"

/// What the host tells the rest of the installation.
namespace qelora::qxhost {

/// Broadcasts the device-change notice.
void ReportDeviceChange(qxadc::DeviceChange change);

using qxadc::ReportError;

}  // namespace qelora::qxhost
