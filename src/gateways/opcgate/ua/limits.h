#pragma once

#include <QtGlobal>

/// What clients may take, alone or together.
namespace qelora::ua {

inline constexpr qsizetype kMostMessageBytes = 4 << 20;
inline constexpr int kMostOperations = 10'000;
inline constexpr int kMostNesting = 8;
inline constexpr int kMostConnections = 32;
inline constexpr int kMostSessions = 32;
inline constexpr int kMostSubscriptions = 100;
inline constexpr int kMostMonitoredItems = 100'000;
/// Of a value that a client writes.
inline constexpr qsizetype kMostValueBytes = 4096;
/// A client for which more than this waits is taken not to read.
inline constexpr qsizetype kMostUnsentBytes = 2 * kMostMessageBytes;

}  // namespace qelora::ua
