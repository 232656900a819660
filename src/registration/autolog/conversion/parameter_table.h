#pragma once

#include <QDateTime>

#include "registration/autolog/conversion/channel_header.h"

namespace qelora::autolog {

/// Whether the records of this type's parameter files can be read.
bool HasParameterRows(int type);

/// Writes the .dtn table of the records at which `file` stands, the first of which was taken at `start`.
[[nodiscard]] bool WriteParameterTable(QIODevice& file, const RecorderValues& recorder, const CardFileHeader& header,
                                       const ParameterBlocks& blocks, const QDateTime& start, QIODevice& table);

}  // namespace qelora::autolog
