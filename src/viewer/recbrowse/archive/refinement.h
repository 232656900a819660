#pragma once

#include <QString>
#include <cstdint>

#include "viewer/recbrowse/data/signal_descriptor.h"

namespace qelora::recbrowse {

/// The request that looks closer at a part of `shown`, from the fraction `from` of it to the fraction `to`: finer when
/// the part is small, coarser and longer when it is nearly all, and otherwise centred on it. `channel` is all that the
/// archive has.
SignalDescriptor RefineRequest(SignalDescriptor shown, const SignalDescriptor& channel, double from, double to);

/// To one digit and a half: 1234 gives 1000, 27 gives 25, 1800 gives 2000.
std::int64_t NiceCount(std::int64_t count);

/// A time of between one and two minutes, hours, days and the like is rounded down to one; others stay.
double NiceDuration(double time_s);

/// The channel's name, and how it is averaged.
QString ImportTitle(const SignalDescriptor& signal);

}  // namespace qelora::recbrowse
