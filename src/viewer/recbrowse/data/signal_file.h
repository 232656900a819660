#pragma once

#include <QString>
#include <optional>

#include "viewer/recbrowse/data/file_kinds.h"
#include "viewer/recbrowse/data/result_data.h"

namespace qelora::recbrowse {

/// The signal of an .anp file and its .ana file. Empty when either cannot be read.
std::optional<ResultData> ImportSignalFile(const QString& header_path, const Progress& progress);

}  // namespace qelora::recbrowse
