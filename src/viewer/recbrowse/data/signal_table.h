#pragma once

#include <QString>

#include "viewer/recbrowse/data/result_data.h"
#include "viewer/recbrowse/data/signal_descriptor.h"

/// A signal as a table: its samples in column Y1, over seconds or, when it is slow or long, over dates.
namespace qelora::recbrowse {

inline constexpr int kSignalColumn = 1;

/// The table with its names and information lines, of which `origin` is the first, and still without rows.
ResultData PrepareSignalTable(const SignalDescriptor& signal, const QString& origin);

/// Gives the axis so many rows.
void FillSignalAxis(ResultData& data, const SignalDescriptor& signal, int count);

}  // namespace qelora::recbrowse
