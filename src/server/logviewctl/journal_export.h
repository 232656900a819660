#pragma once

#include <QByteArray>
#include <span>

#include "platform/event_log.h"

namespace qelora::logviewctl {

/// Stands between the program's name and its message in a journal entry.
inline constexpr char kProgramSeparator[] = ": ";

/// The XML document of these records, numbered in their order.
QByteArray ExportJournal(std::span<const platform::EventRecord> records);

}  // namespace qelora::logviewctl
