#pragma once

#include <QString>
#include <algorithm>

#include "platform/event_log.h"

namespace qelora::test {

/// How many of the journal's entries hold this text.
inline auto CountInJournal(const QString& text) {
  constexpr std::size_t kMostEntries = 10'000;
  return std::ranges::count_if(platform::ReadEvents(kMostEntries),
                               [&](const platform::EventRecord& entry) { return entry.text.contains(text); });
}

}  // namespace qelora::test
