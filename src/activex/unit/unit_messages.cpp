#include "activex/unit/unit_messages.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qelora::unit {

int UnitCommand::Integer() const {
  using Limits = std::numeric_limits<int>;
  return std::isnan(value) ? 0 : static_cast<int>(std::clamp<double>(value, Limits::min(), Limits::max()));
}

}  // namespace qelora::unit
