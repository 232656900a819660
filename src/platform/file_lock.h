#pragma once

#include <QString>
#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/file_descriptor.h"

/// Advisory locks on single bytes of a file. A lock belongs to the open file, so it also keeps threads apart, and it
/// ends when that is closed, by the death of its process too.
namespace qelora::platform {

enum class LockKind { kShared, kExclusive };
enum class LockWait { kTry, kWait };

/// The byte whose lock stands for the whole file. It lies behind every end: on a share of Windows, nobody else can read
/// or write a locked byte.
inline constexpr std::int64_t kWholeFile = std::int64_t{1} << 62;

/// Takes the lock, or changes its kind without letting go. An exclusive lock needs a file opened for writing.
bool LockByte(int descriptor, std::int64_t byte, LockKind kind, LockWait wait);

void UnlockByte(int descriptor, std::int64_t byte);

/// Whether some other open file holds a lock on the byte.
bool IsByteLocked(int descriptor, std::int64_t byte);

/// The kind of that lock; empty when there is none.
std::optional<LockKind> OthersLock(int descriptor, std::int64_t byte);

/// Whether the open file is still the one of that name.
bool HasName(int descriptor, const QString& path);

/// Opens or creates an owner-only file and locks it whole, exclusively. A holder may remove or rename the file before
/// letting go: the result is always the file that now has the name.
FileDescriptor OpenLocked(const QString& path, LockWait wait);

/// Waits no longer than that for a holder, and not at all for a file that cannot be opened.
FileDescriptor OpenLocked(const QString& path, std::chrono::milliseconds patience);

}  // namespace qelora::platform
