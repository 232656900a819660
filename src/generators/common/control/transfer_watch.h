#pragma once

#include <optional>

#include "generators/common/control/journal_entry.h"

namespace qelora::shaker {

/// The bounds of the transfer coefficient, which is the control sensor's answer to a volt of drive.
struct TransferWatch {
  /// The alarm for a coefficient beyond them, under the clause of that bound.
  std::optional<JournalEntry> Check(double transfer, int min_clause, int max_clause) const;

  bool is_on = true;
  double min = 0.01;
  double max = 1000;
};

}  // namespace qelora::shaker
