#pragma once

#include <QString>
#include <optional>

#include "platform/named_mutex.h"
#include "platform/window.h"

namespace qelora::platform {

/// The one name of the programs that record, play back or otherwise take over the server: only one of them runs.
inline constexpr char kWriterOrReaderInstance[] = "QelPanel_WRITER_OR_READER";

/// Asks each top-level window for the registered message, and returns the first that answers with its number, or
/// `kNoWindow`. Only a process itself can raise its widgets, so the running instance also comes forward. All are asked,
/// since a program that runs beside it may answer too.
WindowId ActivateRunningInstance(std::uint32_t message);

/// Takes the instance mutex `name`. When another process has it, activates that one by the registered message of the
/// same name and returns nothing: the caller ends.
std::optional<NamedMutex> ClaimSingleInstance(const QString& name);

}  // namespace qelora::platform
