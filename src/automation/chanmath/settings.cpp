#include "automation/chanmath/settings.h"

#include <cmath>

namespace qelora::chanmath {

void Validate(Settings& settings) {
  frame::Limit(settings.operation, Operation::kAdd, Operation::kGeometricMean);
  if (!std::isfinite(settings.formula().multiplier)) settings.multiplier = 1;
  if (!std::isfinite(settings.formula().offset)) settings.offset = 0;
}

}  // namespace qelora::chanmath
