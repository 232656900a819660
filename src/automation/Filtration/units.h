#pragma once

#include "automation/Filtration/stages.h"
#include "frame/result_channel.h"

namespace qelora::filtration {

struct Product {
  frame::ChannelDescription description;
  UnitClass unit_class = UnitClass::kPlain;
};

/// The unit, levels and reference that differentiation or integration makes of a source's.
Product ApplyUnitRules(Mode mode, const frame::ChannelDescription& source);

}  // namespace qelora::filtration
