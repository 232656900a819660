#pragma once

#include <QString>

#include "qxadc/module.h"

namespace qelora::qxhost {

/// For the journal, after "outputs".
QString OutcomeOfSwitchingOff(qxadc::Status status);

/// For a module that has kept its digital lines while nobody controlled what hangs on them. Journals the reason, if one
/// was on.
void SwitchLinesOff(qxadc::Module& module, const QString& reason);

}  // namespace qelora::qxhost
