#pragma once

#include <QString>
#include <QStringList>
#include <optional>

#include "platform/file_descriptor.h"

namespace qelora::platform {

/// This program's name in blocks, journal entries and comparisons: its file's name with ".exe".
QString ProgramName();

/// This program's folder followed by `ProgramName`.
QString ProgramPath();

/// Starts a program in a session of its own. It inherits the environment, but no locks, pipes or other open files, and
/// never becomes a zombie of the caller. A trailing ".exe" of the path is dropped. Returns its process id; empty when
/// it could not be started. `input` becomes its standard input, which else is empty.
std::optional<qint64> StartDetached(const QString& path, const QStringList& arguments = {},
                                    const FileDescriptor& input = {});

/// False once the process has ended, even if nobody has collected it yet.
bool IsProcessRunning(qint64 process);

}  // namespace qelora::platform
