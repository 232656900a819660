#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <vector>

#include "journal/faultbook/report_data.h"

namespace qelora::faultbook {

/// Which records are shown. The values fit 32 bits; their sums need not.
struct Pager {
  std::int64_t first = 0;
  std::int64_t size = 100;
  std::int64_t total = 0;

  bool HasNext() const { return first + size < total; }
  bool HasPrevious() const { return first > 0; }
};

struct JournalPage {
  int total = 0;                     ///< The number of records that the file declares.
  ReportRows computer;               ///< Where the file was exported.
  std::vector<JournalEvent> events;  ///< In the order of the file.
};

/// Reads `size` records from number `first` on. The last record of the file counts as number total - 1, whatever the
/// file really holds. Empty when the file is missing or is not XML.
std::optional<JournalPage> ReadJournalPage(const QString& path, std::int64_t first, std::int64_t size);

}  // namespace qelora::faultbook
