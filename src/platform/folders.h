#pragma once

#include <QString>

/// The folders of one installation. Each is absolute and ends in "/".
namespace qelora::platform {

/// Where the registry and private settings lie: below QELORA_HOME, else the user's XDG folder. Owner-only.
QString ConfigFolder();

/// Where the event log and the programs' lasting data lie: below QELORA_HOME, else the user's XDG folder. Owner-only.
QString DataFolder();

/// The user's documents: below QELORA_HOME, else the XDG documents folder.
QString DocumentsFolder();

/// What is shared while programs run: QELORA_RUNTIME, else a folder in /dev/shm for this user and home. Owner-only.
/// Empty when it cannot be made or belongs to somebody else.
QString RuntimeFolder();

/// The file that stands for a named object in the runtime folder; empty when there is no such folder.
QString RuntimePath(const QString& name);

/// Where the suite's programs lie.
QString InstallFolder();

/// Where the suite's libraries lie.
QString LibraryFolder();

/// Where the programs' help pages lie.
QString HelpFolder();

/// The version of this build.
QString SuiteVersion();

}  // namespace qelora::platform
