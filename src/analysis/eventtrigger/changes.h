#pragma once

#include <QStringList>

#include "analysis/eventtrigger/settings.h"

namespace qelora::eventtrigger {

/// The journal's entries for a change of the settings.
QStringList DescribeChanges(const Settings& before, const Settings& now);

}  // namespace qelora::eventtrigger
