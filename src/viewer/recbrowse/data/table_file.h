#pragma once

#include <QString>
#include <optional>

#include "viewer/recbrowse/data/file_kinds.h"
#include "viewer/recbrowse/data/result_data.h"

/// Result tables, .dtu and .dtn: see docs/formats/dtu.md.
namespace qelora::recbrowse {

/// Empty when the file cannot be read.
std::optional<ResultData> ReadResultTable(const QString& path, const Progress& progress);

/// Why a file could not be written: the system's words, which may be none.
struct WriteError {
  QString reason;
};

/// Creates or replaces the file. After an error an earlier file is untouched. A number that still is what the table
/// `source`, from which the data came, has in its place is written as it stands there, with all its digits.
[[nodiscard]] std::optional<WriteError> WriteResultTable(const QString& path, const ResultData& data,
                                                         const QString& source, const Progress& progress);

/// What the user is told of it.
QString WriteErrorText(const QString& path, const WriteError& error);

}  // namespace qelora::recbrowse
