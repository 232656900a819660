#pragma once

#include <QByteArrayView>
#include <optional>

#include "graphs/common/sweep_table.h"

namespace qelora::multiscope {

extern const graphs::TableStyle kTableStyle;

/// The first `most_traces` columns of a result file, down to its first bad row. Empty when it has no column or fewer
/// than two rows, or when its time does not advance.
std::optional<graphs::Sweep> ParseTable(QByteArrayView bytes, int most_traces);

}  // namespace qelora::multiscope
