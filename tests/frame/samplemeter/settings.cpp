#include "samplemeter/settings.h"

namespace qelora::samplemeter {

void Validate(Settings& settings) {
  frame::Limit(settings.averaging, Averaging::kFast, Averaging::kSlow);
}

}  // namespace qelora::samplemeter
