#pragma once

#include <cstdint>
#include <limits>

#include "simulator/terms.h"

namespace qelora::simulator {

/// The samples of one opening of a gate. The default is that of a term without a gate.
struct Burst {
  static constexpr std::int64_t kNever = std::numeric_limits<std::int64_t>::max();

  std::int64_t first = 0;
  std::int64_t end = kNever;
  double lead = 0;  ///< By which fraction of a sample the opening precedes `first`.
};

/// The burst that holds `sample`, else the next one, which may fall between two samples and be empty. It begins at
/// `kNever` when the gate does not open again.
Burst BurstFrom(const Gate& gate, double rate_hz, std::int64_t sample);

}  // namespace qelora::simulator
