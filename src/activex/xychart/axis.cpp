#include "activex/xychart/axis.h"

#include <algorithm>

namespace qelora::xychart {

void Axis::Scroll(double share) {
  lower += share * span;
  lower = share > 0 ? std::min(lower, upper_limit - span) : std::max(lower, lower_limit);
}

void Axis::SetAbout(double centre, double new_span) {
  lower = centre - new_span / 2;
  span = new_span;
}

void Axis::KeepInsideLimits() {
  span = std::min(span, upper_limit - lower_limit);
  lower = std::min(std::max(lower, lower_limit), upper_limit - span);
}

}  // namespace qelora::xychart
