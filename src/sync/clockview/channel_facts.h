#pragma once

#include <QStringList>

#include "server/dataport/dataport.h"

namespace qelora::clockview {

/// The channel's name and kind, rate, levels and sensitivity, one to a line.
QStringList ChannelFacts(const dataport::CDataportCtrl& port, int channel);

}  // namespace qelora::clockview
