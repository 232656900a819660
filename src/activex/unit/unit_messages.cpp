#include "activex/unit/unit_messages.h"

#include "platform/saturated.h"

namespace qelora::unit {

int UnitCommand::Integer() const {
  return platform::Saturated<int>(value);
}

}  // namespace qelora::unit
